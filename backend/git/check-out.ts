import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { findCommit } from './repository.ts'
import { setTimeout as wait } from 'node:timers/promises'
import { remoteStop } from './remote-stops.ts'
import { type GitError, runGit } from './run-git.ts'

const HOOK_LOOK_MS = 200

/** The person's hook comes last. Whatever it says, git has done its work, and the folder holds what was asked for. */
const noteHook = (error: unknown) =>
  console.error('[git] checked out, but a hook failed:', (error as GitError).output || error)

export async function switchTo(root: string, ...args: readonly string[]): Promise<void> {
  const readPlace = async () => {
    const branch = await runGit(root, ['symbolic-ref', '--quiet', 'HEAD'], { goodCodes: [1] })
    return branch + (await findCommit(root, 'HEAD'))
  }
  const before = await readPlace()
  const end = new AbortController()
  let isOver = false
  // Stopped earlier, git would leave some files old and some new. Its branch is another once all are there.
  async function endHook(): Promise<void> {
    while (!isOver && (await readPlace()) === before) await wait(HOOK_LOOK_MS)
    end.abort()
  }
  const asked = remoteStop.getStore()
  asked?.addEventListener('abort', endHook)
  const options = { env: { GIT_EDITOR: 'true' }, signal: end.signal, withHooks: true }
  try {
    await runGit(root, ['switch', '--quiet', ...args], options)
  } catch (error) {
    if ((await readPlace()) === before) throw error
    noteHook(error)
  } finally {
    isOver = true
    asked?.removeEventListener('abort', endHook)
  }
}

/** Git takes away itself what it couldn't check out whole. */
export async function addWorktreeFolder(cwd: string, path: string, args: readonly string[]): Promise<void> {
  await runGit(cwd, ['worktree', 'add', ...args]).catch((error: unknown) => {
    const isOther = /^fatal: .* already exists/m.test((error as GitError).output)
    if (isOther || !existsSync(join(path, '.git'))) throw error
    noteHook(error)
  })
}
