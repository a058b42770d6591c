import type { ScriptSource } from './script-source.ts'

export const justScripts: ScriptSource = {
  type: 'just',
  files: ['justfile', 'Justfile', '.justfile'],
  read(text) {
    // A recipe: its name, parameters that all have a default, a colon that is no assignment.
    const recipes = [...text.matchAll(/^@?([A-Za-z][\w-]*)((?:\s+[*+$]?\w+=\S+)*)\s*:(?!=)/gm)]
    return { scripts: recipes.map(([, name]) => ({ name: name!, command: `just ${name}` })) }
  },
}
