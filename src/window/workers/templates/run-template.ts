import { errorText } from '#shared/result.ts'
import { evaluateCompiledTemplate } from './evaluate.ts'
import type { TemplateWindowMessage } from './messages.ts'
import { tpDateModule } from './modules/date-module.ts'
import { tpFileModule } from './modules/file-module.ts'
import { tpFrontmatterModule } from './modules/front-matter-module.ts'
import { tpSystemModule } from './modules/system-module.ts'
import { tpUserModule } from './modules/user-module.ts'
import { ScriptOutput } from './script-output.ts'
import { takeAnswer, tellWindow } from './window-requests.ts'

/** The worker in which the script of one template runs. It is built into one text, see `template-sandbox.js`. */

async function run({ body, ctx }: Extract<TemplateWindowMessage, { type: 'run' }>): Promise<void> {
  const output = new ScriptOutput()
  const tp = {
    date: tpDateModule(),
    file: tpFileModule(ctx, output),
    system: tpSystemModule(),
    frontmatter: tpFrontmatterModule(ctx),
    user: await tpUserModule(ctx),
  }
  let failure: string | undefined
  try {
    await evaluateCompiledTemplate(body, tp, output)
  } catch (error) {
    failure = `[templater] runtime error: ${errorText(error)}`
  }
  for (const line of output.logs) tellWindow({ type: 'log', line })
  if (failure) tellWindow({ type: 'log', line: failure })
  tellWindow({ type: 'result', output: output.text, cursors: output.cursors })
}

addEventListener('message', ({ data }: MessageEvent<TemplateWindowMessage>) => {
  if (data.type === 'host_response') takeAnswer(data.id, data)
  else run(data).catch((error: unknown) => tellWindow({ type: 'error', message: errorText(error) }))
})
