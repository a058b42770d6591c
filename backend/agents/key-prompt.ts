import { findProgram, startOf } from '@system/programs.ts'

/** Reads an API key in the terminal without showing it, and writes it to the standard input of the command in its argument. */
const SCRIPT = `
const { file, args, verbatim } = JSON.parse(process.argv[1])
const hidden = new (require('node:stream').Writable)({ write: (part, encoding, done) => done() })
const { stdin: input, stdout } = process
const lines = require('node:readline').createInterface({ input, output: hidden, terminal: true })
lines.on('SIGINT', () => process.exit(130))
stdout.write('Paste your API key, then press Enter. It isn\\u2019t shown.\\n')
lines.question('', key => {
  lines.close()
  const options = { stdio: ['pipe', 'inherit', 'inherit'], windowsVerbatimArguments: verbatim }
  const child = require('node:child_process').spawn(file, args, options)
  child.on('error', error => { console.error(error.message); process.exit(1) })
  child.on('exit', code => process.exit(code ?? 1))
  child.stdin.end(key.trim() + '\\n')
})`

/** Returns a command that asks the person for an API key, and pipes it to a program that can't ask in a terminal. */
export const askingForKey = (program: string, args: string[]): { program: string; args: string[] } => ({
  program: findProgram('node') ?? 'node',
  args: ['-e', SCRIPT, '--', JSON.stringify(startOf(program, args))],
})
