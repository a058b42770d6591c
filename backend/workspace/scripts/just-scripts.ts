import { namedScripts, type ScriptSource } from './script-source.ts'

export const justScripts: ScriptSource = {
  type: 'just',
  files: ['justfile', 'Justfile', '.justfile'],
  read(text) {
    // Matches a recipe: a name, parameters with default values, and a colon that doesn't belong to ":=".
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
