import type { GitStatus } from '@shared/contract/git.ts'
import { runGit } from './run-git.ts'

/** Where the checkout around a folder stands; null outside of one. */
export async function readStatus({ cwd }: { cwd: string }): Promise<GitStatus | null> {
  const root = await runGit(cwd, ['rev-parse', '--show-toplevel']).catch(() => null)
  if (!root) return null
  const lines = (await runGit(cwd, ['status', '--porcelain=v2', '--branch'])).split('\n')
  const header = (name: string) =>
    lines.find(line => line.startsWith(`# branch.${name} `))?.slice(`# branch.${name} `.length)
  const head = header('head') ?? ''
  const [ahead = 0, behind = 0] =
    header('ab')
      ?.split(' ')
      .map(count => Math.abs(Number(count))) ?? []
  return {
    branch: head === '(detached)' ? (header('oid') ?? head).slice(0, 8) : head,
    dirty: lines.some(line => line !== '' && !line.startsWith('#')),
    ahead,
    behind,
    rootPath: root.replace(/\r?\n$/, ''),
  }
}
