import { createHash } from 'node:crypto'
import { basename, dirname, isAbsolute, join } from 'node:path'
import { slugify } from '@shared/agent-ids.ts'
import { nameFromTitle } from '@shared/branch-words.ts'
import type { GitLinkedWorktree, WorktreeDeleteConfirmation } from '@shared/contract/git.ts'
import { pluralizeCount } from '@shared/count-text.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { getRelativePath, isPathInside } from '@shared/paths.ts'
import { withoutAccents } from '@shared/plain-letters.ts'
import { branchLabel, isOwnBranch, isOwnWorktree, worktreeTitle } from '@shared/project-envs.ts'
import { requireInside } from '../../resolve-inside.ts'
import { toRealPath, worktreesFolder } from '@system/places.ts'
import type { Backend } from '../../service.ts'
import { diskClient } from '../../folders/disk-client.ts'
import { RemovalNotes } from '../../folders/removal-notes.ts'
import { requireSpace } from '../../folders/free-space.ts'
import { readSettings } from '../../settings/settings-service.ts'
import { listProjects } from '../../workspace/app-data.ts'
import type { Documents } from '../../storage/documents.ts'
import { effectiveCopyPatterns } from './copy-patterns.ts'
import { gitClient } from '../git-client.ts'
import { findWorktreeLoss } from '../trust.ts'
import { describeUnsavedWork } from './unsaved-work.ts'
import type { FormerWork, WorkPlace } from './restore-worktree.ts'
import { findHomeLoss, settleIn, type Worker } from './worktree-identity.ts'
import { describeReference, findReference, listRememberedNames } from './worktree-references.ts'
import type { Worktree } from './worktrees.ts'

const KIND = 'worktree'
/** Reason for keeping a worktree. A closed terminal counts too, as long as the person can reopen it. */
export const TERMINAL_IS_USED = 'a terminal that you worked in is still open there'

/** Database records of removed worktrees. A thread that worked in one continues from there. */
const GONE = 'gone-worktrees'

type Details = Pick<
  GitLinkedWorktree,
  | 'displayName'
  | 'awaitingName'
  | 'threadId'
  | 'targetBranch'
  | 'pullRequest'
  | 'pullRequestRepo'
  | 'pullRequestPush'
  | 'beganApartFrom'
>
const NO_DETAILS: Details = {
  displayName: null,
  awaitingName: false,
  threadId: null,
  targetBranch: null,
  pullRequest: null,
  pullRequestRepo: null,
  pullRequestPush: null,
}

export const findTargetBranch = (documents: Documents, path: string): string | null =>
  documents.get<Details>(KIND, path)?.targetBranch ?? null

export interface NewWorktree {
  cwd: string
  threadId: string | null
  /** Folder and branch are called by it. The worktree itself still waits for a name. */
  threadTitle?: string | null
  nameHint: string | null
  targetBranch?: string | null
  /** The folder for new worktrees. By default, that of the settings. */
  parentDir?: string | null
  /**
   * The folder in which the thread worked, in a worktree that is gone. The new worktree gets the same path if possible, because
   * the conversation names files by it.
   */
  inPlaceOf?: string
  /** Commit at which the new branch starts, if the project's folder lacks commits on which the new work builds. */
  commit?: string | undefined
  allowLowDisk?: boolean
}

/** Removals that are running, by the worktree's path. */
const leaving = new Map<string, Promise<unknown>>()
/**
 * Waits if the worktree that contains this folder is being removed, so that nothing is started in a folder about to be deleted.
 */
export async function whenStaying(folder: string): Promise<void> {
  const [, removal] = [...leaving].find(([path]) => isPathInside(folder, path)) ?? []
  await removal?.catch(() => {})
}

export class LinkedWorktrees {
  private readonly removals: RemovalNotes

  constructor(private readonly backend: Backend) {
    this.removals = new RemovalNotes(backend)
  }

  private describe(worktree: Worktree): GitLinkedWorktree {
    const { path, folder, branch, head, dirty, prunable, emptySubmodules = [] } = worktree
    const details = this.backend.database.documents.get<Details>(KIND, path) ?? NO_DETAILS
    return {
      ...NO_DETAILS,
      ...details,
      path,
      folder,
      branch,
      headSha: head,
      dirty,
      appManaged: branch !== null && isOwnBranch(branch),
      prunable,
      pullRequestBehind: false,
      ...(emptySubmodules.length && { emptySubmodules }),
    }
  }

  private findTarget(path: string): string | null {
    return findTargetBranch(this.backend.database.documents, path)
  }
  /**
   * Notes the branch into which one of Orvo's worktrees was merged. Worktrees of the person get no such note: it marks a worktree
   * as Orvo's, which is deleted after its merge.
   */
  setTarget(path: string, targetBranch: string): void {
    const { documents } = this.backend.database
    const details = documents.get<Details>(KIND, path)
    if (details?.targetBranch) documents.put(KIND, path, { ...details, targetBranch })
  }
  findThread(path: string): string | null {
    return this.backend.database.documents.get<Details>(KIND, path)?.threadId ?? null
  }

  async isOurs(cwd: string, path: string): Promise<boolean> {
    const worktree = (await this.list(cwd)).find(known => known.path === path)
    return !!worktree && isOwnWorktree(worktree)
  }

  async list(cwd: string): Promise<GitLinkedWorktree[]> {
    const worktrees = (await gitClient.run('listWorktrees', { cwd })).map(worktree => this.describe(worktree))
    const targets = [...new Set(worktrees.flatMap(({ targetBranch }) => targetBranch ?? []))]
    if (targets.length) {
      const { gone, current } = await gitClient.run('findGoneTargets', { cwd, targets })
      for (const worktree of worktrees)
        if (worktree.targetBranch && gone.includes(worktree.targetBranch))
          worktree.targetBranch = current ?? worktree.targetBranch
    }
    const ofPulls = worktrees.flatMap(({ path, prunable, pullRequest: number }) =>
      number && !prunable ? { path, number } : [],
    )
    if (!ofPulls.length) return worktrees
    const behind = await gitClient.run('findWorktreesBehind', { worktrees: ofPulls })
    return worktrees.map(worktree => ({ ...worktree, pullRequestBehind: behind.includes(worktree.path) }))
  }

  private async copyLocalFiles(cwd: string, folder: string): Promise<void> {
    const { documents } = this.backend.database
    const { diskSpaceReflinkCopy, gitWorktreeCopyPatterns } = readSettings(documents)
    const projectId = listProjects(documents).find(({ path }) => path === cwd)?.id
    const patterns = effectiveCopyPatterns(gitWorktreeCopyPatterns, projectId)
    const request = { cwd, folder, patterns, sharesStorage: diskSpaceReflinkCopy !== false }
    if (!patterns.length) return
    // The worktree can be used without these files, so it stays.
    const { missing, reason } = await gitClient
      .run('copyUntracked', request)
      .catch((error: unknown) => ({ missing: ['The local files'], reason: toErrorMessage(error) }))
    if (!missing.length) return
    const more = missing.length > 1 ? ` and ${pluralizeCount(missing.length - 1, 'other file')}` : ''
    this.backend.storageNotices.push({
      title: `Not all local files are in the worktree ${basename(folder)}`,
      message: `${missing[0]}${more} couldn't be copied: ${reason}.`,
    })
    this.backend.emit('storage-notices:added', null)
  }

  /** Explains why a thread or task can't go on in its worktree. Null if it can. */
  findLoss(worker: Worker): string | null {
    return findHomeLoss(this.backend.database.documents, worker)
  }
  /**
   * Restores the worktree of a thread or task if its folder was deleted by hand, by checking it out again. Returns false where that
   * isn't possible.
   */
  async restore(cwd: string, worker: Worker): Promise<boolean> {
    const { folder } = worker
    // Either somebody else has restored the worktree meanwhile, or another one is at its path.
    if (!findWorktreeLoss(folder)) return !this.findLoss(worker)
    // A worktree that was removed in Orvo isn't restored. The thread gets a new worktree on the old one's branch instead.
    const wasRemoved = !!this.findGone(folder)?.branch
    const request = { cwd, folder, wasRemoved }
    const isBack = await gitClient.run('restoreWorktree', request).catch((error: unknown) => {
      console.error('[git] a deleted worktree could not be checked out again:', error)
      return false
    })
    if (!isBack) return false
    settleIn(this.backend.database.documents, worker, true)
    await this.copyLocalFiles(cwd, folder)
    return true
  }

  /** Returns the record of the removed worktree that contained a folder: its branch, last commit and target branch. */
  findGone(folder: string): FormerWork | null {
    // Older versions stored only the target branch, as text.
    const gone = this.backend.database.documents.get<FormerWork | string>(GONE, folder)
    if (gone) return typeof gone === 'string' ? { branch: null, target: gone } : gone
    const parent = dirname(folder)
    return parent === folder ? null : this.findGone(parent)
  }
  /** Repeats a search after a fetch, if its result depends on a merge that is only at a forge (`isAway`). */
  private async findFetched<T extends { isAway: boolean } | null>(
    cwd: string,
    find: () => Promise<T>,
  ): Promise<T> {
    const found = await find()
    if (!found?.isAway) return found
    await gitClient
      .run('fetchRepository', { cwd, limit: 1, unasked: true })
      .catch((error: unknown) => console.error('[git] a merged branch could not be fetched:', error))
    return await find()
  }
  /** Moves a worktree's branch past commits that were merged by a squash or a rebase, before an agent continues there. */
  async leaveArrivedCommits(cwd: string, folder: string): Promise<void> {
    // The project may be a folder within its repository, and so within the worktree.
    let path = folder
    while (!this.findTarget(path) && dirname(path) !== path) path = dirname(path)
    const targetBranch = this.findTarget(path)
    if (!targetBranch) return
    const request = { cwd: path, targetBranch }
    await this.findFetched(cwd, () => gitClient.run('leaveArrivedCommits', request))
  }
  /** Finds the commits at which new work has to start, so that it contains the work of finished tasks. */
  async findStarts(cwd: string, works: readonly FormerWork[]): Promise<string[]> {
    if (!works.length) return []
    return (await this.findFetched(cwd, () => gitClient.run('findStarts', { cwd, works }))).starts
  }
  /**
   * Finds the branch or commit at which a thread or task continues after its worktree was removed, and the branch into which it is
   * then merged.
   */
  private async findFormerWork(
    cwd: string,
    folder: string,
  ): Promise<Partial<WorkPlace> & Pick<FormerWork, 'target'>> {
    const gone = this.findGone(folder) ?? { branch: null, target: null }
    const place = await this.findFetched(cwd, () => gitClient.run('findWorkPlace', { cwd, ...gone }))
    const { target } = gone
    const lost = target ? (await gitClient.run('findGoneTargets', { cwd, targets: [target] })).gone : []
    return { ...place, target: lost.length ? null : target }
  }

  /** Returns the real path of the folder in which a project's new worktrees are made. Throws if its disk is nearly full. */
  async findParent({
    cwd,
    parentDir: wanted,
    allowLowDisk,
  }: Pick<NewWorktree, 'cwd' | 'parentDir' | 'allowLowDisk'>): Promise<string> {
    const settings = readSettings(this.backend.database.documents)
    const parentDir = wanted || settings.gitWorktreeParentDirectory
    // A relative path would depend on the folder in which Orvo was started.
    if (parentDir && !isAbsolute(parentDir))
      throw new Error(`Choose a folder with its whole path for new worktrees, not ${parentDir}.`)
    const around = parentDir || worktreesFolder(this.backend.folder)
    await requireSpace(around, settings, allowLowDisk)
    const id = createHash('sha1').update(cwd).digest('hex').slice(0, 8)
    const parent = join(toRealPath(around), `${slugify(withoutAccents(basename(cwd))) || 'project'}-${id}`)
    requireInside(around, parent)
    return parent
  }
  async create(request: NewWorktree): Promise<GitLinkedWorktree> {
    const { cwd, threadId, threadTitle, nameHint, targetBranch } = request
    const parent = await this.findParent(request)
    const name = nameFromTitle(nameHint ?? '')
    const { inPlaceOf } = request
    const [former] = (inPlaceOf && getRelativePath(inPlaceOf, parent)?.split('/')) || []
    const left = inPlaceOf ? await this.findFormerWork(cwd, inPlaceOf) : null
    const commit = request.commit ?? left?.start
    const worktree = await gitClient.run('addWorktree', {
      cwd,
      parent,
      name:
        name ||
        (left?.branch && isOwnBranch(left.branch) && branchLabel(left.branch)) ||
        nameFromTitle(threadTitle ?? '') ||
        (threadId ? 'thread' : 'worktree'),
      former,
      taken: listRememberedNames(this.backend.database, parent),
      // Continues the thread's former branch. If that one is checked out elsewhere by now, a new branch starts from it.
      start: targetBranch ?? left?.branch ?? left?.target ?? null,
      ...(!targetBranch && commit && { commit }),
      // If the person names a new worktree like an existing branch, that branch is checked out.
      ...(!threadId && !targetBranch && nameHint && { existing: nameHint.trim() }),
      ...(left?.branch && { existing: left.branch }),
    })
    await this.copyLocalFiles(cwd, worktree.folder)
    const number = name ? worktree.number : ''
    const displayName = nameHint?.trim()
    const details: Details = {
      ...NO_DETAILS,
      displayName: displayName && displayName !== worktree.branch ? displayName + number : null,
      awaitingName: !name,
      threadId,
      // Unless the person chooses otherwise, the work is merged back into the branch that it started from.
      targetBranch: (worktree.branch === left?.branch && left?.target) || worktree.base,
      ...(worktree.apartFrom && { beganApartFrom: worktree.apartFrom }),
    }
    this.backend.database.documents.put(KIND, worktree.path, details)
    this.backend.database.documents.delete(GONE, worktree.path)
    return this.describe(worktree)
  }

  async rename(
    projectCwd: string,
    worktreePath: string,
    name: string,
    onlyIfUnnamed: boolean,
  ): Promise<GitLinkedWorktree | null> {
    const worktree = (await this.list(projectCwd)).find(({ path }) => path === worktreePath)
    if (!worktree || !name.trim() || (onlyIfUnnamed && !worktree.awaitingName)) return null
    const { displayName: _, awaitingName: __, ...details } = { ...NO_DETAILS, ...worktree }
    const { threadId, targetBranch, pullRequest, pullRequestRepo, pullRequestPush, beganApartFrom } = details
    const named = { displayName: name.trim(), awaitingName: false }
    const pull = { pullRequest, pullRequestRepo, pullRequestPush }
    const stored: Details = {
      ...named,
      threadId,
      targetBranch,
      ...pull,
      ...(beganApartFrom && { beganApartFrom }),
    }
    this.backend.database.documents.put(KIND, worktreePath, stored)
    return { ...worktree, ...named }
  }

  /** Returns the question to ask before a worktree is removed. Null when Orvo created the worktree and nothing would be lost. */
  async confirmRemoval(
    cwd: string,
    path: string,
    {
      worker: thread,
      titleOfThread,
      isTerminalUsed,
    }: {
      worker: string | null
      titleOfThread: (threadId: string) => string | null
      isTerminalUsed: boolean
    },
  ): Promise<WorktreeDeleteConfirmation | null> {
    const [unsaved, worktrees] = await Promise.all([
      diskClient.run('findUnsavedWork', { cwd, path, targetBranch: this.findTarget(path) }),
      this.list(cwd),
    ])
    const worker = thread ? `“${thread}”` : unsaved.program
    const worktree = worktrees.find(known => known.path === path)
    const threadTitle = worktree?.threadId && titleOfThread(worktree.threadId)
    const title = worktree ? worktreeTitle(worktree, threadTitle) : path
    // Names the branch as well, because some lists show it instead of the title.
    const branch = worktree?.branch && !worktree.branch.endsWith(title) ? ` (${worktree.branch})` : ''
    // A worktree without a name of its own has the title of its thread. Naming both would repeat it.
    const name = thread === title ? `its own worktree${branch}` : `“${title}”${branch}`
    const isNamed = !!worker || isTerminalUsed
    const held = describeUnsavedWork(unsaved)
    const isOurs = worktree?.prunable || worktree?.appManaged
    const reference = describeReference(this.backend.database.documents, path)
    if (!held.length && !worker && !isTerminalUsed && !reference && isOurs) return null
    const said = [
      worker && `${worker} works in ${name}.`,
      isTerminalUsed && `A terminal that you worked in is still open in ${worker ? 'that worktree' : name}.`,
      held.length
        ? `${isNamed ? 'The worktree' : name} holds ${held.join(' and ')}. Everything in it is deleted.`
        : `The folder ${path} is deleted with everything in it, also what git ignores.`,
      reference,
    ]
    const stays = worktree?.branch && !worktree.appManaged ? ' Its branch stays, with its commits.' : ''
    return {
      title: 'Delete worktree?',
      description: `${said.filter(Boolean).join(' ')} This cannot be undone.${stays}`,
      confirmLabel: 'Delete worktree',
      cancelLabel: 'Cancel',
      confirmColor: 'error',
    }
  }

  /**
   * Removes a worktree. With `onlyIfSaved`, one that has unsaved work or is still referred to is kept, and `kept` says why.
   * `endPrograms` ends Orvo's programs in the worktree, as far as nobody needs them. It is called only on Windows.
   */
  async remove(
    projectCwd: string,
    worktreePath: string,
    endPrograms: () => Promise<unknown>,
    onlyIfSaved = false,
  ): Promise<{ kept: string | null; worktrees: GitLinkedWorktree[] }> {
    const removal = this.takeAway(projectCwd, worktreePath, endPrograms, onlyIfSaved)
    leaving.set(worktreePath, removal)
    const kept = await removal.finally(() => leaving.delete(worktreePath))
    return { kept, worktrees: await this.list(projectCwd) }
  }
  private async takeAway(
    projectCwd: string,
    worktreePath: string,
    endPrograms: () => Promise<unknown>,
    onlyIfSaved: boolean,
  ): Promise<string | null> {
    const reference = onlyIfSaved && findReference(this.backend.database.documents, worktreePath)
    if (reference) return reference
    // Windows can't delete a folder in which a program runs.
    if (process.platform === 'win32') await endPrograms()
    this.removals.begin({ path: worktreePath })
    const targetBranch = this.findTarget(worktreePath)
    const request = { cwd: projectCwd, path: worktreePath, onlyIfSaved, targetBranch }
    const { kept, rest, branch, head } = await diskClient
      .run('removeWorktree', request)
      .catch(async (error: unknown) => {
        await this.removals.settle({ path: worktreePath })
        throw error
      })
    const { documents } = this.backend.database
    if (!kept) {
      const gone: FormerWork = { branch: branch ?? null, head, target: targetBranch }
      documents.put(GONE, worktreePath, gone)
      documents.delete(KIND, worktreePath)
    }
    if (rest) this.removals.deleteLater({ path: worktreePath }, rest)
    else this.removals.end(worktreePath)
    return kept
  }
}
