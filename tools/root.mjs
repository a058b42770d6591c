import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('..', import.meta.url))

/** Ends the program with one sentence that says what to do. */
export function giveUp(sentence) {
  console.error(`\n${sentence}`)
  process.exit(1)
}

/** Runs a program whose output matters only when it fails. */
export function runQuietly(program, args, options = {}) {
  return new Promise(resolve => {
    const child = spawn(program, args, { cwd: root, stdio: ['inherit', 'pipe', 'pipe'], ...options })
    let output = ''
    for (const stream of [child.stdout, child.stderr])
      stream.setEncoding('utf8').on('data', text => (output += text))
    child.on('error', error => resolve({ passed: false, output: error.message }))
    child.on('close', code => resolve({ passed: code === 0, output }))
  })
}
export const lastLines = output => output.trim().split('\n').slice(-12).join('\n')

/** Where a tool of our packages begins. What lies in `.bin` is a script of the shell on Windows, which Node.js can't run. */
export function toolFile(name) {
  // Two versions of one compiler are installed: the page's types need the older.
  const folder = join(root, 'node_modules', name === 'tsc' ? '@typescript/native' : name)
  const { bin } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
  return join(folder, typeof bin === 'string' ? bin : bin[name])
}
