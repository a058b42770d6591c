import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { TerminalAutocompleteSuggestion } from '@shared/contract/terminal-prompt.ts'

type Suggestions = TerminalAutocompleteSuggestion[]

/**
 * Suggests environment variables. Only those are known with which the person's shells start, and none that were set within a
 * shell.
 */
export const completeVariable = (environment: object, word: string): Suggestions =>
  Object.keys(environment)
    .filter(name => name.startsWith(word) && name !== word)
    .toSorted()
    .map(value => ({ value, source: 'env' }))

export async function completeHost(word: string): Promise<Suggestions> {
  const config = await readFile(join(homedir(), '.ssh', 'config'), 'utf8').catch(() => '')
  const names = [...config.matchAll(/^\s*Host\s+(.+)$/gim)].flatMap(([, list]) => list!.trim().split(/\s+/))
  return names
    .filter(name => name.startsWith(word) && !/[*?!"]/.test(name))
    .map(value => ({ value, source: 'ssh' }))
}
