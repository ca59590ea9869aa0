import { foldSearchText } from '#shared/search/index.ts'
import type { Connection } from './types.ts'

/** `fold_text` lets a query compare texts as all searches do. */
export function addTextFunctions(connection: Connection): void {
  connection.function('fold_text', { deterministic: true }, (text) => foldSearchText(String(text ?? '')))
}
