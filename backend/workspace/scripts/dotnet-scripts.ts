/*
 * Chooses `dotnet` commands by searching the file's text. Without an `Sdk` attribute on a
 * `Project` element, as in solutions, it offers `build` and `test`; otherwise `run` and `test`
 * need evidence in the text.
 */
import { namedScripts, type ScriptSource } from './script-source.ts'

export const dotnetScripts: ScriptSource = {
  type: 'dotnet',
  files: [/\.slnx?$/, /\.(cs|fs|vb)proj$/],
  read(text) {
    if (!/<Project\b[^>]*\bSdk\s*=/.test(text)) return { scripts: namedScripts('dotnet', ['build', 'test']) }
    const runs =
      /<OutputType>\s*(Win)?Exe\b/i.test(text) || /Sdk\s*=\s*"Microsoft\.NET\.Sdk\.(Web|Worker)"/.test(text)
    const tests = /Microsoft\.NET\.Test\.Sdk/.test(text)
    return {
      scripts: namedScripts('dotnet', [...(runs ? ['run'] : []), 'build', ...(tests ? ['test'] : [])]),
    }
  },
}
