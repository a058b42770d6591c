import { namedScripts, type ScriptSource } from './script-source.ts'

export const justScripts: ScriptSource = {
  type: 'just',
  files: ['justfile', 'Justfile', '.justfile'],
  read(text) {
    // A recipe: a name, parameters with defaults, and a colon that isn't part of ":=".
    const recipes = text.matchAll(
      /^@?([A-Za-z][\w-]*)((?:[ \t]+[*$]?[\w-]+=(?:"[^"\n]*"|'[^'\n]*'|\S+)|[ \t]+\*\w+)*)[ \t]*:(?!=)/gm,
    )
    return {
      scripts: namedScripts(
        'just',
        [...recipes].map(([, name]) => name!),
      ),
    }
  },
}
