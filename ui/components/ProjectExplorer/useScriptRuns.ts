import type { DropdownMenuItem } from '@nuxt/ui'
import { toErrorMessage } from '@shared/errors.ts'
import { envIcon } from '@shared/project-envs.ts'
import { describeEnv } from '@/model/explorer/env-tree.ts'
import { placeBindingInEnv } from '@/model/workspace/pane-environments.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { WorktreeEnv } from '@/store/workspace/project-envs.ts'

export interface ScriptRuns {
  runOrStop: (scriptId: string) => void
  menuOf: (scriptId: string, projectId: string | null) => DropdownMenuItem[]
  /** The menu names the environments, which are only read when somebody may ask for them. */
  prepareMenu: (projectId: string | null) => void
}

/** Starts and stops a script from its row in the explorer. */
export function useScriptRuns(): ScriptRuns {
  const store = useVelmora()
  const { git } = store.state
  const isRunning = (scriptId: string) => store.getScriptDisplayStatus(scriptId) === 'running'

  /** Acts where the script is shown, or opens it first. */
  async function inPane(scriptId: string, act: (paneId: string) => Promise<void>): Promise<void> {
    try {
      const pane: PaneAddress | null =
        store.getFirstOpenScriptPane(scriptId) ?? (await store.openScriptInDedicatedTab(scriptId))
      if (pane) await act(pane.paneId)
    } catch (error) {
      store.state.error = toErrorMessage(error)
    }
  }
  async function runInEnv(scriptId: string, env: WorktreeEnv): Promise<void> {
    try {
      const pane = await store.openPane({
        binding: placeBindingInEnv({ kind: 'script', scriptId }, env, []),
        placement: { mode: 'dedicated' },
        reuse: { anyOpenPane: true },
      })
      if (pane) await store.runScript(pane.paneId)
    } catch (error) {
      store.state.error = toErrorMessage(error)
    }
  }
  function envItems(scriptId: string, projectId: string | null): DropdownMenuItem[] {
    const envs = projectId ? store.getProjectEnvs(projectId).filter(env => !env.worktree?.prunable) : []
    if (envs.length < 2) return []
    return [
      {
        label: 'Run in',
        icon: 'i-lucide-split',
        children: envs.map(env => ({
          label: describeEnv(env, git.checkouts[projectId!]).label,
          icon: `i-${envIcon(env).replace(':', '-')}`,
          onSelect: () => void runInEnv(scriptId, env),
        })),
      },
    ]
  }

  return {
    runOrStop: scriptId => void inPane(scriptId, isRunning(scriptId) ? store.stopScript : store.runScript),
    menuOf(scriptId, projectId) {
      const item = (label: string, icon: string, act: (paneId: string) => Promise<void>) => ({
        label,
        icon,
        onSelect: () => void inPane(scriptId, act),
      })
      return [
        ...(isRunning(scriptId)
          ? [
              item('Restart', 'i-lucide-rotate-cw', store.restartScript),
              item('Stop', 'i-lucide-square', store.stopScript),
            ]
          : [item('Run', 'i-lucide-play', store.runScript)]),
        ...envItems(scriptId, projectId),
      ]
    },
    prepareMenu(projectId) {
      if (projectId && !git.linkedWorktrees[projectId]) void store.refreshProjectEnvs(projectId)
    },
  }
}
