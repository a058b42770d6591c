import { namedScripts, type ScriptSource } from './script-source.ts'

// A target at the start of a line: no pattern, variable, path or assignment.
const TARGETS = /^([A-Za-z0-9][\w .-]*?)\s*::?(?![=:])/

export const makeScripts: ScriptSource = {
  type: 'make',
  files: ['GNUmakefile', 'makefile', 'Makefile'],
  read(text) {
    const lines = text.replace(/\\\r?\n/g, ' ').split(/\r?\n/)
    const phony = new Set(
      lines.flatMap(line => /^\.PHONY\s*:(.*)/.exec(line)?.[1]!.trim().split(/\s+/) ?? []).filter(Boolean),
    )
    const names = [...new Set(lines.flatMap(line => TARGETS.exec(line)?.[1]!.split(/\s+/) ?? []))]
    // If there are phony targets, only these are tasks. The others create files.
    const tasks = names.filter(name => phony.has(name))
    return { scripts: namedScripts('make', tasks.length ? tasks : names.filter(name => !name.includes('.'))) }
  },
}
