export const VoiceTranscriptionBadge = () => null
