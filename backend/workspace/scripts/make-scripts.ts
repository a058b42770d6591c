import { namedScripts, type ScriptSource } from './script-source.ts'

// Matches a target at the beginning of a line. Patterns, variables, paths and assignments don't count.
const TARGETS = /^([\p{L}\p{N}][\p{L}\p{M}\p{N}_ .-]*?)\s*::?(?![=:])/u

export const makeScripts: ScriptSource = {
  type: 'make',
  files: ['GNUmakefile', 'makefile', 'Makefile'],
  read(text) {
    const lines = text.replace(/\\\r?\n/g, ' ').split(/\r?\n/)
    const phony = new Set(
      lines.flatMap(line => /^\.PHONY\s*:(.*)/.exec(line)?.[1]!.trim().split(/\s+/) ?? []).filter(Boolean),
    )
    const names = [...new Set(lines.flatMap(line => TARGETS.exec(line)?.[1]!.split(/\s+/) ?? []))]
    // A target with an extension is a file that others need, unless the Makefile says that it creates none. Many files say that only
    // of some of their tasks.
    return {
      scripts: namedScripts(
        'make',
        names.filter(name => phony.has(name) || !name.includes('.')),
      ),
    }
  },
}
