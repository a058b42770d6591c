/*
 * Finds out where a script runs and builds the actions and menu that a row offers for it. A script
 * id becomes a binding, and the binding becomes a runtime key that includes the environment, so
 * one script can have a separate state in each worktree. Statuses, panes and running keys are
 * looked up in the store by that key on each call, and nothing is kept here. Starting and stopping
 * go through `attempt`, with a failure message that names the script.
 */
import type { DropdownMenuItem } from '@nuxt/ui'
import type { DisplayStatus } from '@shared/contract/terminals.ts'
import { envIcon, findEnv } from '@shared/project-envs.ts'
import { ENDED_WITH_APP } from '@shared/terminals/terminal-status.ts'
import { createScriptBinding } from '@shared/workspace/pane-binding-factories.ts'
import { getBindingRuntimeKey, stripEnvSuffix } from '@shared/workspace/runtime-keys.ts'
import { describeEnv } from '@/model/explorer/env-tree.ts'
import { scriptIdAliases } from '@/model/terminals/script-ids.ts'
import { paneStatusEntry } from '@/model/terminals/script-status.ts'
import { retargetBindingToEnv } from '@/model/workspace/panes/pane-environments.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { attempt } from '@/store/app/attempt.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { bindHere, findWorktreeHere } from '@/store/workspace/panes/bind-here.ts'
import type { WorktreeEnv } from '@/store/workspace/base/project-envs.ts'

/**
 * `key` is the full runtime key, which finds or stops exactly this run. `place` is only a label
 * for the menu.
 */
interface RunElsewhere {
  key: string
  place: string
}
export interface ScriptRuns {
  /** Status of the script in the worktree of the active pane. The row starts and stops the script there. */
  statusOf: (scriptId: string) => DisplayStatus
  /** Whether the script was told to stop, but programs in it take longer. Stopping it again ends them at once. */
  isStopping: (scriptId: string) => boolean
  /** Whether the script ended because the app was closed. The person may think that it is still running. */
  hasEndedWithApp: (scriptId: string) => boolean
  /** Other environments in which the script is running. */
  runningElsewhere: (scriptId: string) => RunElsewhere[]
  /** Worktree of the last run, if the script has no state in the current one. A click on the row opens this run. */
  lastRunElsewhere: (scriptId: string) => WorktreeEnv | null
  /**
   * Opens or reuses the script's pane in the given environment. It doesn't ask for a run, unlike
   * the “Run in” entries.
   */
  showIn: (scriptId: string, env: WorktreeEnv) => Promise<unknown>
  /** “ in …” with the worktree's name, for button labels. Empty for the project's own folder. */
  placeOf: (projectId: string | null) => string
  runOrStop: (scriptId: string) => void
  menuOf: (scriptId: string, projectId: string | null) => DropdownMenuItem[]
  /** Loads the environments for the menu, when it may be opened. */
  prepareMenu: (projectId: string | null) => void
}

export function useScriptRuns(): ScriptRuns {
  const store = useVelmora()
  const { git } = store.state
  // The binding is tied to the active pane's worktree first, so the same script id gives another
  // key once a pane of another worktree becomes active. Don't keep the result across such a
  // change.
  function keyOf(scriptId: string): string {
    return getBindingRuntimeKey(bindHere(store, createScriptBinding(scriptId)), '')
  }
  const statusOf = (scriptId: string) => store.getRowStatus([keyOf(scriptId)])
  const isRunning = (scriptId: string) => statusOf(scriptId) === 'running'
  // The flag belongs to the terminal pane. A script without an open pane therefore reports false,
  // even if it is still ending.
  function isStopping(scriptId: string): boolean {
    const pane = store.getFirstOpenScriptPane(keyOf(scriptId))
    return (pane && store.state.terminalPanes[pane.paneId]?.isStopping) ?? false
  }
  function runningElsewhere(scriptId: string): RunElsewhere[] {
    // This binding isn't tied to a worktree, so its key can be compared with running keys whose
    // environment suffix was removed.
    const everywhere = getBindingRuntimeKey(createScriptBinding(scriptId), '')
    const keys = store.runningScriptKeys.value.filter(key => stripEnvSuffix(key) === everywhere)
    return keys.flatMap(key => {
      if (key === keyOf(scriptId)) return []
      const envs = store.getProjectEnvs(store.getScriptById(scriptId)?.projectId ?? '')
      // Takes the environment's id from the key: `x@env:e1` gives `e1`. A key without the suffix
      // gives undefined.
      const env = findEnv(envs, key.split('@env:')[1])
      // A run in an environment that isn't found still gets an entry, so it can be stopped from
      // the menu.
      return { key, place: env ? describeEnv(env).label : 'another worktree' }
    })
  }
  // Starts from a binding without a worktree, so the result depends on the given environment and
  // not on the active pane.
  const bindIn = (scriptId: string, env: WorktreeEnv) =>
    retargetBindingToEnv(createScriptBinding(scriptId), env, [])
  // Gives null as soon as the script has a state here, which is a status other than idle or an
  // open pane. Otherwise a running environment goes before one that only has a pane with another
  // status. If the first environment shows an ended run and the second is running, the second is
  // returned.
  function lastRunElsewhere(scriptId: string): WorktreeEnv | null {
    const here = keyOf(scriptId)
    const projectId = store.getScriptById(scriptId)?.projectId
    if (!projectId || statusOf(scriptId) !== 'idle' || store.getFirstOpenScriptPane(here)) return null
    // A status other than running counts only while its pane is open. Without this, a click on the
    // row would open an old run whose pane was already closed.
    const statusIn = (env: WorktreeEnv) => {
      const key = getBindingRuntimeKey(bindIn(scriptId, env), '')
      const status = store.getRowStatus([key])
      return status === 'running' || store.getFirstOpenScriptPane(key) ? status : 'idle'
    }
    const envs = store.getProjectEnvs(projectId)
    return envs.find(env => statusIn(env) === 'running') ?? envs.find(env => statusIn(env) !== 'idle') ?? null
  }
  // The result starts with a space because it is appended directly to a label: “Run” becomes “Run
  // in “fix””. An unknown project or no worktree gives an empty string.
  function placeOf(projectId: string | null): string {
    const project = store.getProjectById(projectId)
    const worktree = project && findWorktreeHere(store, project)
    return worktree ? ` in “${worktree}”` : ''
  }

  const paneInEnv = (scriptId: string, env: WorktreeEnv, focus?: boolean) =>
    store.openPane({
      binding: bindIn(scriptId, env),
      placement: { mode: 'dedicated' },
      reuse: { anyOpenPane: true },
      focus,
    })
  const failureOf = (verb: string, scriptId: string) =>
    `Could not ${verb} “${store.getScriptById(scriptId)?.label ?? scriptId}”.`
  /** Runs a script. The focus stays, unless no pane is open, because the row and the tab show the status. */
  function act(
    scriptId: string,
    open: (focus: boolean) => Promise<PaneAddress | null>,
    isRestart = false,
  ): void {
    // If the opener gives null, the run ends here without an error, and no script is started.
    async function run(): Promise<void> {
      // Read before the pane is opened, because opening it can change which pane is active.
      const isNowhere = store.activePaneId.value === null
      const found = await open(isNowhere)
      if (!found) return
      if (isNowhere) store.requestPaneFocus(found.paneId)
      // The chosen function is called without `store` as its `this`, so neither of the two may
      // depend on it.
      await (isRestart ? store.restartScript : store.runScript)(found.paneId)
    }
    void attempt(store.state, run, failureOf(isRestart ? 'restart' : 'start', scriptId))
  }
  /** Stops a script, even if its pane was closed. */
  function stop(scriptId: string, key = keyOf(scriptId)): void {
    // An open pane is the direct way to stop. Without one, the backend's list of activity is
    // searched, and if the script isn't in it, nothing happens.
    async function end(): Promise<void> {
      const pane = store.getFirstOpenScriptPane(key)
      if (pane) return store.stopScript(pane.paneId)
      const items = await invokeBackend('list_activity')
      // The backend may list the script under another form of its id, so the aliases of the key
      // are compared, not the key alone.
      const item = items.find(running => scriptIdAliases(key).includes(running.key))
      if (item) await store.stopActivityItem(item)
    }
    void attempt(store.state, end, failureOf('stop', scriptId))
  }
  // Worktrees that can be pruned are left out before counting. With the project's folder and one
  // such worktree, a single environment remains, and the submenu is omitted because there is
  // nothing to choose.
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
          onSelect: () => act(scriptId, focus => paneInEnv(scriptId, env, focus)),
        })),
      },
    ]
  }

  // The pane is looked up while the menu is built. A run without a pane can't be shown, so it only
  // gets the entry that stops it.
  function elsewhereItems(scriptId: string, { key, place }: RunElsewhere): DropdownMenuItem[] {
    const pane = store.getFirstOpenScriptPane(key)
    const show = {
      label: `Show the one in “${place}”`,
      icon: 'i-lucide-external-link',
      onSelect: () => pane && store.focusPane(pane.tabId, pane.paneId),
    }
    const end = {
      label: `Stop the one in “${place}”`,
      icon: 'i-lucide-square',
      // The key must be passed on. Its default is the key for the current worktree, which would
      // stop a different run.
      onSelect: () => stop(scriptId, key),
    }
    return pane ? [show, end] : [end]
  }

  return {
    statusOf,
    isStopping,
    runningElsewhere,
    lastRunElsewhere,
    showIn: (scriptId, env) => paneInEnv(scriptId, env),
    placeOf,
    // A script without a status entry gives false.
    hasEndedWithApp: scriptId => paneStatusEntry(store.state, keyOf(scriptId))?.detail === ENDED_WITH_APP,
    runOrStop(scriptId) {
      if (isRunning(scriptId)) stop(scriptId)
      else act(scriptId, focus => store.openScriptInDedicatedTab(scriptId, { focus }))
    },
    // The entries for the current worktree come first, then runs in other environments, then the
    // choice of an environment. The status is read when the menu is built, so an open menu needs a
    // rebuild to switch between Run and Stop.
    menuOf(scriptId, projectId) {
      const place = placeOf(projectId)
      const item = (label: string, icon: string, isRestart = false) => ({
        label: `${label}${place}`,
        icon,
        onSelect: () =>
          act(scriptId, focus => store.openScriptInDedicatedTab(scriptId, { focus }), isRestart),
      })
      return [
        ...(isRunning(scriptId)
          ? [
              item('Restart', 'i-lucide-rotate-cw', true),
              { label: `Stop${place}`, icon: 'i-lucide-square', onSelect: () => stop(scriptId) },
            ]
          : [item('Run', 'i-lucide-play')]),
        ...runningElsewhere(scriptId).flatMap(run => elsewhereItems(scriptId, run)),
        ...envItems(scriptId, projectId),
      ]
    },
    prepareMenu(projectId) {
      // Tests for the key and not for its value, so a project that already has an entry isn't
      // loaded again, even if that entry is empty.
      if (projectId && !(projectId in git.checkouts)) void store.refreshProjectEnvs(projectId)
    },
  }
}
