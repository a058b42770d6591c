/*
 * Runs programs and keeps the end of what they print, with both output streams mixed as they
 * arrive. Running children are held in a shared map until they close or fail, so that
 * `cancelCommands` can reach them. A program that can't be started rejects the promise, while a
 * failing or cancelled one resolves with `success` false.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { personEnvironment } from '@system/person-environment.ts'
import { startOf } from '@system/programs.ts'

/** How much output is kept. Of a longer one, that is the end. */
const MAX_OUTPUT = 64 * 1024

export interface CommandEnd {
  success: boolean
  cancelled: boolean
  exitCode?: number
  output?: string
}
const running = new Map<ChildProcess, () => void>()

/** Runs a program without a shell, because a shell could take its arguments for commands. */
export function runCommand(
  [program = '', ...given]: readonly string[],
  limitMs?: number,
): Promise<CommandEnd> {
  const { file, args, verbatim } = startOf(program, given)
  return new Promise((resolve, reject) => {
    const child = spawn(file, args, {
      env: personEnvironment(),
      windowsHide: true,
      windowsVerbatimArguments: verbatim,
      stdio: ['ignore', 'pipe', 'pipe'],
      ...(limitMs && { timeout: limitMs }),
    })
    let output = ''
    let cancelled = false
    const take = (chunk: Buffer) => (output = (output + chunk.toString()).slice(-MAX_OUTPUT))
    child.stdout.on('data', take)
    child.stderr.on('data', take)
    running.set(child, () => {
      cancelled = true
      child.kill()
    })
    child.once('error', error => {
      running.delete(child)
      reject(error)
    })
    // `close` comes after the output streams have ended, so nothing printed is missed. The code is
    // null if a signal ended the program, and `exitCode` is then left out.
    child.once('close', code => {
      running.delete(child)
      const end = { success: code === 0 && !cancelled, cancelled, ...(output && { output }) }
      resolve(code === null ? end : { ...end, exitCode: code })
    })
  })
}
export async function cancelCommands(_: null): Promise<null> {
  for (const cancel of running.values()) cancel()
  return null
}
