/*
 * Turns presses in the list of changes into git commands of the store. They go through `run`,
 * which marks the place, waits for the folder's turn and counts the work, while `discard` puts a
 * question before it. What was listed at the press is sent along with staging and discarding,
 * because the files may change before the command runs. Resolving a conflict opens an editor and
 * skips the queue.
 */
import { nameFew, pluralizeCount } from '@shared/count-text.ts'
import type { GitWorktreeSnapshot } from '@shared/contract/git.ts'
import { getRelativePath } from '@shared/paths.ts'
import { computed, ref } from 'vue'
import { type GitChangeSectionId, listSeen, type SeenFiles } from '@/model/git/change-sections.ts'
import { announce } from '@/platform/announcer.ts'
import { getTrashName } from '@/platform/host-system.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { describeAgentAtWork } from '@/store/git/agent-at-work.ts'
import { doInTurn } from '@/store/git/orders-in-turn.ts'
import { changeRef, whileAtRef } from '@/store/git/slow-refs.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { HunkChange } from '../Diff/useDiffHunkOffer.ts'

/** Names the heading of a section, to show there that a command is running. */
export const sectionPlace = (id: GitChangeSectionId): string => `/${id}`

export interface GitChangeHost {
  projectId: string
  /**
   * Null stands for the project's own folder. It decides between the store's plain methods and
   * those ending in `ByCwd`.
   */
  worktreePath: string | null
  /** Folder in which conflicts are resolved. */
  cwd: string
}

/** Announces a successful command to screen readers. Failures are shown elsewhere. */
async function announceDone(text: string, work: Promise<boolean>): Promise<void> {
  // A rejection passes through to the caller unannounced.
  if (await work) announce(text)
}

/** Actions of the list of changes. Those that destroy work ask for confirmation first. */
export function useGitChangeHostActions(options: {
  host: () => GitChangeHost | null
  hasConflicts: () => boolean
  changes: () => GitWorktreeSnapshot | null
}) {
  const store = useVelmora()
  // Includes commands that wait for their turn, so `isActing` stays true until the last one has
  // settled.
  const running = ref(0)
  // Keys of the commands that are queued or running.
  const waiting = new Set<string>()
  const listUnstaged = () => options.changes()?.unstaged
  /** Tells if a file lies in the project's folder, which may be a part of its repository. "Discard all" goes no further. */
  function isInProject(path: string): boolean {
    const host = options.host()
    const project = host && !host.worktreePath ? store.getProjectById(host.projectId) : null
    const place = project && getRelativePath(project.path, options.changes()?.summary.rootPath ?? '')
    // The slash keeps similar names apart: for the place 'web', 'web/a.ts' is inside and
    // 'website/a.ts' is not. In a worktree, or if the project is the whole repository, there is no
    // place and each path passes.
    return !place || path.startsWith(`${place}/`)
  }
  /** Records the listed files when a button is pressed, so that an agent's later changes aren't staged. */
  function readSeen(): SeenFiles | undefined {
    // Without a list there is nothing to compare with, and the store gets undefined.
    const changes = options.changes()
    return changes ? listSeen(changes.staged, changes.unstaged) : undefined
  }

  /** Queues commands, since files can be staged faster than git runs. An identical queued command is dropped. */
  async function run(
    /** The row or heading that shows the spinner. */
    place: string,
    change: (host: GitChangeHost) => Promise<unknown>,
    what = '',
    host = options.host(),
  ): Promise<void> {
    if (!host || waiting.has(what)) return
    running.value++
    waiting.add(what)
    try {
      // The place is marked around the wait as well, so a row shows its spinner while other
      // commands of the same folder run first.
      await whileAtRef(host.projectId, changeRef(host.worktreePath, place), () =>
        doInTurn(host.cwd, () => change(host)),
      )
    } finally {
      // Also after a failure. Otherwise the same command would be refused from then on, and
      // `isActing` would stay true.
      waiting.delete(what)
      running.value--
    }
  }
  /** Asks for confirmation, then discards only the changes that were listed at that time. */
  async function discard(
    place: string,
    question: { title: string; loss: string; confirmLabel: string },
    isMeant: (path: string) => boolean,
    send: (host: GitChangeHost, seen: SeenFiles | undefined) => Promise<boolean>,
  ): Promise<void> {
    // Read before the question. If it is null, it is passed on as null, and `run` does nothing:
    // its default replaces undefined, not null, so it won't pick up a later host.
    const host = options.host()
    const listed = listUnstaged()?.filter(({ path }) => isMeant(path))
    const added = listed?.filter(({ unstagedKind }) => unstagedKind === 'untracked') ?? []
    // Decides the last sentence. With 2 new files among 3, those go to the trash and "All else
    // cannot be undone" follows. If all 3 are new, that sentence is left out, and without new
    // files it begins with "This action".
    const isAllNew = added.length > 0 && added.length === listed?.length
    const isSure = await askConfirmation({
      title: question.title,
      description: [
        question.loss,
        added.length &&
          `${pluralizeCount(added.length, 'new file')} will go to the ${getTrashName()}: ${nameFew(added.map(({ path }) => path))}.`,
        host && describeAgentAtWork(host.projectId, 'without them', host.worktreePath),
        !isAllNew && `${added.length ? 'All else' : 'This action'} cannot be undone.`,
      ]
        .filter(Boolean)
        .join(' '),
      confirmLabel: question.confirmLabel,
      confirmColor: 'error',
    })
    // Any answer but true, such as a dismissed question, counts as no.
    if (isSure !== true) return
    // Use the folder that was shown when the question was asked. The pane may show another one by now.
    await run(place, asked => send(asked, listed && listSeen(listed)), '', host)
  }

  return {
    isActing: computed(() => running.value > 0),
    actions: {
      // The whole change is the key, so two hunks of one file are both queued, while a second
      // press on the same hunk is dropped. `staged` is the state before the command, hence the
      // reversed words.
      toggleHunk: (change: HunkChange) =>
        run(
          change.path,
          ({ projectId, worktreePath }) =>
            announceDone(
              `${change.staged ? 'Unstaged' : 'Staged'} a change in ${change.path}`,
              store.toggleGitHunkStaged(projectId, worktreePath, change),
            ),
          JSON.stringify(change),
        ),
      stagePath(path: string) {
        // Read at the press and not in the callback, which may run much later.
        const seen = readSeen()
        return run(
          path,
          ({ projectId, worktreePath }) =>
            announceDone(
              `Staged ${path}`,
              worktreePath
                ? store.stageGitPathByCwd(projectId, worktreePath, path, seen)
                : store.stageGitPath(projectId, path, seen),
            ),
          `stage ${path}`,
        )
      },
      // The key differs from that of staging, so staging a file and then unstaging it runs both,
      // in that order.
      unstagePath: (path: string) =>
        run(
          path,
          ({ projectId, worktreePath }) =>
            announceDone(
              `Unstaged ${path}`,
              worktreePath
                ? store.unstageGitPathByCwd(projectId, worktreePath, path)
                : store.unstageGitPath(projectId, path),
            ),
          `unstage ${path}`,
        ),
      async stageAll() {
        if (options.hasConflicts()) return
        // Covers staged files too. One that a queued command unstages before this gets its turn is
        // then still included.
        const seen = readSeen()
        await run(sectionPlace('unstaged'), ({ projectId, worktreePath }) =>
          worktreePath
            ? store.stageAllGitChangesByCwd(projectId, worktreePath, seen)
            : store.stageAllGitChanges(projectId, seen),
        )
      },
      async unstageAll() {
        if (options.hasConflicts()) return
        await run(sectionPlace('staged'), ({ projectId, worktreePath }) =>
          worktreePath
            ? store.unstageAllGitChangesByCwd(projectId, worktreePath)
            : store.unstageAllGitChanges(projectId),
        )
      },
      // A path may be a folder: 'src' covers 'src/a.ts' but not 'src2/a.ts', and the question
      // counts new files among all that it covers.
      revertPath: (path: string) =>
        discard(
          path,
          {
            title: 'Discard changes?',
            loss: `This will discard all unstaged changes in "${path}".`,
            confirmLabel: 'Discard',
          },
          other => other === path || other.startsWith(`${path}/`),
          ({ projectId, worktreePath }, seen) =>
            worktreePath
              ? store.revertGitPathByCwd(projectId, worktreePath, path, seen)
              : store.revertGitPath(projectId, path, seen),
        ),
      revertAll() {
        const all = listUnstaged()
        const meant = all?.filter(({ path }) => isInProject(path))
        // Equal counts mean that no change lies outside the project's folder. With 5 changes of
        // which 3 are inside, the text says "all 3 unstaged changes in this project's folder".
        const place = meant?.length === all?.length ? 'shown in this pane' : "in this project's folder"
        return discard(
          sectionPlace('unstaged'),
          {
            title: 'Discard all changes?',
            loss: `This will discard ${
              meant?.length === 1
                ? 'the only unstaged change'
                : `all ${meant?.length ?? 'listed'} unstaged changes`
            } ${place}.`,
            confirmLabel: 'Discard all',
          },
          isInProject,
          ({ projectId, worktreePath }, seen) =>
            worktreePath
              ? store.revertAllGitChangesByCwd(projectId, worktreePath, seen)
              : store.revertAllGitChanges(projectId, seen),
        )
      },
      // Uses `cwd`, which is set for a worktree and for the project's own folder alike.
      async resolveConflict(path: string) {
        const host = options.host()
        if (host) await store.openGitConflictEditor(host.projectId, host.cwd, path)
      },
    },
  }
}
