import { namedScripts, type ScriptSource } from './script-source.ts'

export const justScripts: ScriptSource = {
  type: 'just',
  files: ['justfile', 'Justfile', '.justfile'],
  read(text) {
    // A recipe: its name, parameters that all have a default, a colon that is no assignment.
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
