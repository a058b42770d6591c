import type { FailureReason } from '@shared/errors.ts'
import { LOCAL_ENV_ID, worktreeEnvId } from '@shared/project-envs.ts'
import { until } from '@vueuse/core'
import { getHostPlatform } from '@/platform/host-system.ts'
import type { Velmora } from '../useVelmora.ts'
import { showEnvTerminal } from '../workspace/panes/open-env-terminal.ts'
import { isHeldUpByFiles, isHeldUpByNewFiles } from './command-news.ts'
import { openProjectCommitPane } from './open-project-commit-pane.ts'

export interface WayOut {
  label: string
  run: () => unknown
}

/** The module is imported late, because it imports this file indirectly. */
async function undoLast(projectId: string, worktreePath: string | null): Promise<void> {
  const { useGitCommitActions } = await import('./useGitCommitActions.ts')
  await useGitCommitActions().undoLastCommit(projectId, worktreePath)
}

/**
 * Lets the signing key ask for its passphrase in a terminal, and keeps it unlocked for a while. To GnuPG, git gives a commit to
 * sign that belongs to no branch, so that the key and the program are those of the person's settings.
 */
const UNLOCK_KEY = `sh -c '${[
  'if [ "$(git config gpg.format)" = ssh ]',
  'then key=$(git config --type=path user.signingkey)',
  'ssh-add "${key%.pub}" || { test $? = 2 && echo "Only an SSH agent keeps a key unlocked. Commit in a terminal, where git asks for the passphrase."; exit 1; }',
  'else GPG_TTY=$(tty) git commit-tree -S -m Unlock "$(git write-tree)" > /dev/null || exit 1',
  'fi',
  'echo "The key is unlocked. You can commit now."',
].join('; ')}'`

/**
 * Returns a command that asks for the person's name and email address in a terminal, because git writes both into each commit.
 * Windows' shells may not find `sh`.
 */
const introduce = (done: string): string => {
  const set = 'git config --global'
  // Without variables, because the terminal's own PowerShell would replace them between the double quotes.
  const askWindows = (key: string, label: string) =>
    `do { ${set} ${key} (Read-Host '${label}').Trim() } until (${set} ${key})`
  return getHostPlatform() === 'windows'
    ? `powershell -NoProfile -Command "${askWindows('user.name', 'Your name')}; ${askWindows('user.email', 'Your email address')}; '${done}'"`
    : `sh -c '${[
        'until printf "Your name: "; read -r name || exit; [ "$name" ]; do :; done',
        'until printf "Your email address: "; read -r email || exit; [ "$email" ]; do :; done',
        `${set} user.name "$name" && ${set} user.email "$email" && echo "${done}"`,
      ].join('; ')}'`
}

/** Runs a command that asks the person something, in a tab of its own. */
async function askInTerminal(store: Velmora, name: string, command: string, cwd: string) {
  const pane = await store.openCustomScriptInDedicatedTab({ name, command, cwd })
  // The tab may be there from an earlier press. Its output may no longer be true, or its question was left unanswered.
  if (pane) await store.runScript(pane.paneId)
  return pane
}

/** Opens the terminal that asks for the person's name, and calls `goOn` once the command there has succeeded. */
async function askForName(store: Velmora, cwd: string, goOn?: () => unknown): Promise<void> {
  const command = introduce(`Git knows you now.${goOn ? '' : ' Go back and try again.'}`)
  const pane = await askInTerminal(store, 'Your name in Git', command, cwd)
  if (!pane) return
  const readTerminal = () => store.state.terminalPanes[pane.paneId]
  const hasSucceeded = () => readTerminal()?.status === 'exited' && readTerminal()!.lastExitSuccess === true
  await until(() => !readTerminal() || hasSucceeded()).toBe(true)
  if (hasSucceeded()) await goOn?.()
}

/** Returns the button that resolves the cause of a failed command. Until then, a retry would fail again. */
export function findWayOut(
  store: Velmora,
  cwd: string,
  reason: FailureReason | undefined,
  { isAtChanges = false, goOn }: { isAtChanges?: boolean; goOn?: () => unknown } = {},
): WayOut | null {
  const own = store.state.data.projects.find(({ path }) => path === cwd)
  const project = own ?? store.getProjectById(store.getGitLinkedWorktreeForPath(cwd)?.projectId ?? null)
  if (!project) return null
  const [worktreePath, envId] = own ? [null, LOCAL_ENV_ID] : [cwd, worktreeEnvId(cwd)]
  if (reason === 'nothingLeft')
    return { label: 'Undo last commit', run: () => undoLast(project.id, worktreePath) }
  if (reason === 'tokenRefused') return { label: 'Reconnect', run: () => store.openSettings('integrations') }
  if (reason === 'signingFailed')
    return {
      label: 'Unlock signing key',
      run: () => askInTerminal(store, 'Unlock signing key', UNLOCK_KEY, cwd),
    }
  if (reason === 'cutOff')
    return {
      label: 'Fetch all commits',
      run: () =>
        store.openCustomScriptInDedicatedTab({
          name: 'Fetch all commits',
          command: 'git fetch --unshallow',
          cwd,
        }),
    }
  if (reason === 'nameless') return { label: 'Enter name and email', run: () => askForName(store, cwd, goOn) }
  if (reason === 'untrusted')
    return { label: 'Trust repository…', run: () => openProjectCommitPane(store, project, envId) }
  if (isAtChanges && isHeldUpByNewFiles(reason)) return null
  if (isHeldUpByFiles(reason))
    return isAtChanges
      ? { label: 'Stash changes…', run: () => store.openGitStashDialog(project.id, worktreePath) }
      : { label: 'Open commit pane', run: () => openProjectCommitPane(store, project, envId) }
  return reason === 'needsTerminal' || reason === 'takenBack'
    ? { label: 'Open terminal', run: () => showEnvTerminal(store, project.id, envId) }
    : null
}
