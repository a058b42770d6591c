import { namedScripts, type ScriptSource } from './script-source.ts'

/** Matches scripts that Composer runs by itself. These aren't offered. */
const EVENT =
  /^(pre|post)-(install|update|status|archive|autoload|root-package|create-project|dependencies|package|operations|file-download|command|pool)/

export const composerScripts: ScriptSource = {
  type: 'composer',
  files: ['composer.json'],
  read(text) {
    const { name, scripts } = JSON.parse(text) as { name?: unknown; scripts?: Record<string, unknown> }
    const names = Object.keys(scripts ?? {}).filter(script => !EVENT.test(script))
    return {
      label: typeof name === 'string' ? name : undefined,
      // Composer would otherwise end a web server or long tests after five minutes.
      scripts: namedScripts('composer run --timeout=0', names),
    }
  },
}
