export { noteIntelligenceController } from './note-intelligence-controller.ts'
export { describeRefusal, needsAiSetup } from './refusal-text.ts'
