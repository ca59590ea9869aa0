import { FileLock, FileText, PenTool, Columns3, Workflow } from 'lucide-react'
import { expect, test } from 'vitest'
import { fileKindStyle } from './file-kind-style.ts'

test.each([
  ['/v/_KANBAN/Plan.md', Columns3],
  ['C:\\v\\_kanban\\Plan.md', Columns3],
  ['/v/_kanban.md', FileText],
  ['/v/_kanban/Sketch.excalidraw', PenTool],
  ['/v/Sketch.excalidraw.md.yorv-lock', FileLock],
  ['/v/Ideas.brain', Workflow],
])('%s', (path, icon) => expect(fileKindStyle(path).Icon).toBe(icon))
