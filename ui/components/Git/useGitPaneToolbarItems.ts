import type { DropdownMenuItem } from '@nuxt/ui'
import { computed, type ComputedRef } from 'vue'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import { describeGitOperation } from '@/model/git/operation-texts.ts'
import { useGitActions } from '@/store/git/useGitActions.ts'
import { useGitCommitActions } from '@/store/git/useGitCommitActions.ts'
import { useGitStashActions } from '@/store/git/useGitStashActions.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export function useGitPaneToolbarItems(
  projectId: () => string | null,
  worktreePath: () => string | null = () => null,
): ComputedRef<DropdownMenuItem[]> {
  const store = useVelmora()
  const git = useGitActions()
  const commits = useGitCommitActions()
  const stashes = useGitStashActions()
  const kbdsOf = useShortcutKbds()

  return computed(() => {
    const id = projectId()
    if (!id) return []
    const path = worktreePath()
    const snapshot = path ? store.getGitLinkedWorktreeSnapshot(id, path) : store.getGitRepoSnapshot(id)
    const summary = snapshot?.summary
    const item = (
      label: string,
      icon: string,
      run: (id: string, worktreePath: string | null) => unknown,
      { command, disabled = false }: { command?: string; disabled?: boolean } = {},
    ): DropdownMenuItem => ({
      label,
      icon: `i-lucide-${icon}`,
      disabled,
      ...(command && { kbds: kbdsOf(command) }),
      onSelect: () => void run(id, path),
    })
    const hasNoCommit = !summary?.headSha
    const { operation, rootPath } = summary ?? {}
    const ofOperation =
      operation && rootPath
        ? [
            item(
              // Make only the first letter lower case, because the text may contain the name of a branch.
              `Continue ${describeGitOperation(operation).replace(/^./, first => first.toLowerCase())}`,
              'play',
              () => commits.continueOperation(id, rootPath),
              {
                command: 'continueGitOperation',
                disabled: operation.conflictedPaths.length > 0 || operation.kind === 'bisect',
              },
            ),
            item('Abort operation', 'x', () => commits.abortOperation(id, rootPath), {
              command: 'abortGitOperation',
            }),
          ]
        : []
    return [
      ...ofOperation,
      item('Stash changes…', 'archive', store.openGitStashDialog, { command: 'openGitStashDialog' }),
      item('Pop latest stash', 'archive-restore', stashes.popLatestStash, { command: 'popLatestGitStash' }),
      item('Manage stashes…', 'layers', store.openGitStashPalette),
      item('Undo last commit (keep staged)', 'undo-2', commits.undoLastCommit, {
        command: 'undoLastGitCommit',
        disabled: hasNoCommit,
      }),
      item('Amend last commit', 'edit-3', commits.amendLastCommit, {
        command: 'amendLastGitCommit',
        disabled: hasNoCommit,
      }),
      item('Amend commit message…', 'message-square-text', commits.openAmendMessageDialog, {
        command: 'amendLastGitCommitMessage',
        disabled: hasNoCommit,
      }),
      ...(path
        ? []
        : [
            item('Pull with rebase', 'git-pull-request-arrow', id => git.pullWithRebase(id), {
              command: 'pullGitProjectRebase',
            }),
          ]),
    ]
  })
}
