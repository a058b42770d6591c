import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline/promises'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('..', import.meta.url))

/** Exits with a sentence that says what to do. */
export function giveUp(sentence) {
  console.error(`\n${sentence}`)
  process.exit(1)
}

/** Asks a question that is answered with yes or no. Null without a terminal, where nobody could answer. */
export async function ask(question) {
  if (!process.stdin.isTTY || !process.stdout.isTTY) return null
  const terminal = createInterface({ input: process.stdin, output: process.stdout })
  // Ctrl+D and Ctrl+C close the question without an answer.
  const answer = await terminal.question(`${question} [Y/n] `).catch(() => 'n')
  terminal.close()
  return !/^\s*n/i.test(answer)
}

/** Reads a file; empty if there is none. */
export function readIfThere(file) {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}

/** Runs a program and collects its output, which is only needed if it fails. */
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
/**
 * Shortens a program's output to its first and last lines, because some programs print the reason of a failure first, and others
 * last.
 */
export function shorten(output) {
  const lines = [...new Set(output.trim().split('\n'))].filter(line => !/^(npm \S+)?\s+at /.test(line))
  return (lines.length > 24 ? [...lines.slice(0, 12), '…', ...lines.slice(-12)] : lines).join('\n')
}

/** Path of a package's JavaScript entry. The files in `.bin` are shell scripts on Windows, which Node.js can't run. */
export function toolFile(name) {
  // Two versions of the TypeScript compiler are installed, as the types of the page need the older one.
  const folder = join(root, 'node_modules', name === 'tsc' ? '@typescript/native' : name)
  const { bin } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
  return join(folder, typeof bin === 'string' ? bin : bin[name])
}
