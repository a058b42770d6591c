/*
 * Offers a run script for a `main.go` beside `go.mod` and for each entry of `cmd` without a dot in
 * its name, then building and testing everything.
 */
import { namedScripts, type ScriptSource } from './script-source.ts'

export const goScripts: ScriptSource = {
  type: 'go',
  files: ['go.mod'],
  async read(text, folder) {
    const module = /^\s*module\s+"?([^\s"]+)/m.exec(text)?.[1]
    const programs = (await folder.list('cmd')).filter(name => !name.includes('.'))
    const runs = [...(folder.names.has('main.go') ? ['.'] : []), ...programs.map(name => `./cmd/${name}`)]
    // The version ending goes first, so that `acme/tool/v2` gives the label `tool` instead of
    // `v2`.
    return {
      label: module
        ?.replace(/\/v\d+$/, '')
        .split('/')
        .at(-1),
      scripts: [
        ...namedScripts('go run', runs).map(run => ({
          ...run,
          name: run.name === '.' ? 'run' : `run ${run.name}`,
        })),
        { name: 'build', command: 'go build ./...' },
        { name: 'test', command: 'go test ./...' },
      ],
    }
  },
}
