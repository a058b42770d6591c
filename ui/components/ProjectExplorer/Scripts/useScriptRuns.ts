import type { DropdownMenuItem } from '@nuxt/ui'
import type { DisplayStatus } from '@shared/contract/terminals.ts'
import { envIcon } from '@shared/project-envs.ts'
import { createScriptBinding } from '@shared/workspace/pane-binding-factories.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { describeEnv } from '@/model/explorer/env-tree.ts'
import { scriptIdAliases } from '@/model/terminals/script-ids.ts'
import { retargetBindingToEnv } from '@/model/workspace/panes/pane-environments.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { attempt } from '@/store/app/attempt.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { bindHere } from '@/store/workspace/panes/bind-here.ts'
import type { WorktreeEnv } from '@/store/workspace/base/project-envs.ts'

export interface ScriptRuns {
  /** How it does where the person works: there a row runs and stops it. */
  statusOf: (scriptId: string) => DisplayStatus
  runOrStop: (scriptId: string) => void
  menuOf: (scriptId: string, projectId: string | null) => DropdownMenuItem[]
  /** The menu names the environments, which are only read when somebody may ask for them. */
  prepareMenu: (projectId: string | null) => void
}

/** Starts and stops a script from its row in the explorer. */
export function useScriptRuns(): ScriptRuns {
  const store = useVelmora()
  const { git } = store.state
  function keyOf(scriptId: string): string {
    return getBindingRuntimeKey(bindHere(store, createScriptBinding(scriptId)), '')
  }
  const statusOf = (scriptId: string) => store.getRowStatus([keyOf(scriptId)])
  const isRunning = (scriptId: string) => statusOf(scriptId) === 'running'

  const paneInEnv = (scriptId: string, env: WorktreeEnv) =>
    store.openPane({
      binding: retargetBindingToEnv({ kind: 'script', scriptId }, env, []),
      placement: { mode: 'dedicated' },
      reuse: { anyOpenPane: true },
    })
  /** Comes forward also where it is open already: who runs something sees what comes of it. */
  const act = (pane: Promise<PaneAddress | null>, work: (paneId: string) => Promise<void>) =>
    attempt(store.state, async () => {
      const found = await pane
      if (!found) return
      store.requestPaneFocus(found.paneId)
      await work(found.paneId)
    })
  /** Also one whose pane was closed. */
  const stop = (scriptId: string) =>
    void attempt(store.state, async () => {
      const own = keyOf(scriptId)
      const pane = store.getFirstOpenScriptPane(own)
      if (pane) return store.stopScript(pane.paneId)
      const items = await invokeBackend('list_activity')
      const item = items.find(({ key }) => scriptIdAliases(own).includes(key))
      if (item) await store.stopActivityItem(item)
    })
  function envItems(scriptId: string, projectId: string | null): DropdownMenuItem[] {
    const envs = projectId ? store.getProjectEnvs(projectId).filter(env => !env.worktree?.prunable) : []
    if (envs.length < 2) return []
    return [
      {
        label: 'Run in',
        icon: 'i-lucide-split',
        children: envs.map(env => ({
          label: describeEnv(env).label,
          icon: `i-${envIcon(env).replace(':', '-')}`,
          onSelect: () => void act(paneInEnv(scriptId, env), store.runScript),
        })),
      },
    ]
  }

  return {
    statusOf,
    runOrStop(scriptId) {
      if (isRunning(scriptId)) stop(scriptId)
      else void act(store.openScriptInDedicatedTab(scriptId), store.runScript)
    },
    menuOf(scriptId, projectId) {
      const item = (label: string, icon: string, work: (paneId: string) => Promise<void>) => ({
        label,
        icon,
        onSelect: () => void act(store.openScriptInDedicatedTab(scriptId), work),
      })
      return [
        ...(isRunning(scriptId)
          ? [
              item('Restart', 'i-lucide-rotate-cw', store.restartScript),
              { label: 'Stop', icon: 'i-lucide-square', onSelect: () => stop(scriptId) },
            ]
          : [item('Run', 'i-lucide-play', store.runScript)]),
        ...envItems(scriptId, projectId),
      ]
    },
    prepareMenu(projectId) {
      if (projectId && !(projectId in git.checkouts)) void store.refreshProjectEnvs(projectId)
    },
  }
}
