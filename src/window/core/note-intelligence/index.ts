export { noteIntelligenceController } from './note-intelligence-controller.ts'
export { describeRefusal } from './refusal-text.ts'
