import { McpServer } from '@modelcontextprotocol/server'
import { z } from 'zod'
import type { McpVaultReader } from './vault-reader.ts'

const annotations = { readOnlyHint: true, destructiveHint: false, idempotentHint: true, openWorldHint: false }

const toMcpToolResult = (answer: Record<string, unknown>) => ({
  content: [{ type: 'text' as const, text: JSON.stringify(answer, null, 2) }],
  structuredContent: answer,
})

export function createMcpToolServer(reader: McpVaultReader, version: string): McpServer {
  const server = new McpServer(
    { name: 'yorv-local', version },
    {
      instructions:
        'Read-only access to the open Yorv vault. Protected notes and Yorv internal files are always excluded.',
    },
  )
  server.registerTool(
    'yorv_list_notes',
    {
      title: 'List Yorv notes',
      description: 'List visible notes in the open Yorv vault, newest first. Paths are vault-relative.',
      inputSchema: z.object({
        limit: z.int().min(1).max(100).default(50),
        folder: z.string().max(500).optional(),
        modifiedAfter: z.int().min(0).optional().describe('Milliseconds since the epoch'),
      }),
      annotations,
    },
    async (input) => toMcpToolResult(await reader.listNotes(input)),
  )
  server.registerTool(
    'yorv_search_notes',
    {
      title: 'Search Yorv notes',
      description: 'Search visible note titles and Markdown content in the open Yorv vault.',
      inputSchema: z.object({
        query: z.string().trim().min(1).max(500),
        limit: z.int().min(1).max(50).default(20),
      }),
      annotations,
    },
    async (input) => toMcpToolResult(await reader.searchNotes(input)),
  )
  server.registerTool(
    'yorv_read_note',
    {
      title: 'Read an Yorv note',
      description: 'Read one visible Markdown note by its vault-relative path. Protected notes are unavailable.',
      inputSchema: z.object({ path: z.string().trim().min(1).max(1000) }),
      annotations,
    },
    async (input) => toMcpToolResult(await reader.readNote(input)),
  )
  return server
}
