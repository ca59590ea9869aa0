import { withoutThinking } from './thinking.ts'
import { fromVendorToolName } from './tool-names.ts'
import type { AIToolDefinition, ToolCallResult } from './types.ts'

function readCall(answer: string, tools: readonly AIToolDefinition[]) {
  const [, fenced] = /^```\w*\n([^]*)```$/.exec(answer.trim()) ?? []
  try {
    const { name, arguments: input, parameters } = JSON.parse(fenced ?? answer)
    const called = fromVendorToolName(name, tools)
    return tools.some((tool) => tool.name === called) ? { name: called, arguments: input ?? parameters ?? {} } : null
  } catch {
    // Words, as a rule.
    return null
  }
}

/** Small models write the call of a tool into their answer, where their server doesn't find it. */
export function findWrittenCall(choice: ToolCallResult, tools: readonly AIToolDefinition[]): ToolCallResult {
  if (choice.type === 'tool_call') return choice
  const text = withoutThinking(choice.text)
  const call = readCall(text, tools)
  return call ? { type: 'tool_call', call, usage: choice.usage } : { ...choice, text }
}
