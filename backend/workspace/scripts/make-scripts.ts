import type { ScriptSource } from './script-source.ts'

// A target at a line's start: no pattern, no variable, no file of a path, and not an assignment.
const TARGETS = /^([A-Za-z0-9][\w .-]*?)\s*::?(?![=:])/

export const makeScripts: ScriptSource = {
  type: 'make',
  files: ['GNUmakefile', 'makefile', 'Makefile'],
  read(text) {
    const lines = text.replace(/\\\r?\n/g, ' ').split(/\r?\n/)
    const phony = new Set(
      lines.flatMap(line => /^\.PHONY\s*:(.*)/.exec(line)?.[1]!.trim().split(/\s+/) ?? []).filter(Boolean),
    )
    const names = new Set(lines.flatMap(line => TARGETS.exec(line)?.[1]!.split(/\s+/) ?? []))
    // Where a file says which of its targets are tasks, the others only make files.
    const wanted = phony.size
      ? [...names].filter(name => phony.has(name))
      : [...names].filter(name => !name.includes('.'))
    return { scripts: wanted.map(name => ({ name, command: `make ${name}` })) }
  },
}
