import type { PaneStatus } from '@shared/contract/terminals.ts'
import { findEnv } from '@shared/project-envs.ts'
import { ENDED_WITH_APP } from '@shared/terminals/terminal-status.ts'
import { watch } from 'vue'
import { scriptIdAliases } from '@/model/terminals/script-ids.ts'
import { paneStatusEntry } from '@/model/terminals/script-status.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { attempt } from '@/store/app/attempt.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const ID = 'stopped-scripts'
/** Storage key for the time of the last stopped script that was reported. */
const TOLD_KEY = 'velmora:toldStoppedScripts'

export function useStoppedScriptsNotice(): void {
  const store = useVelmora()
  const { state } = store
  const toasts = useToastQueue()

  function describe({ key, updatedAt }: PaneStatus) {
    const [id, envId] = key.split('@env:') as [string, string?]
    const script = scriptIdAliases(id)
      .map(store.getScriptById)
      .find(found => found !== null)
    // A script in a worktree can be started again only if a pane with it is open, which knows the worktree's folder.
    const isWithinReach = !envId || store.getFirstOpenScriptPane(key) !== null
    if (!script || !isWithinReach) return []
    const { id: scriptId, label, projectId } = script
    const env = envId && findEnv(store.getProjectEnvs(projectId), envId)
    const place = env ? env.label : state.data.projects.find(({ id }) => id === projectId)?.name
    return { key, updatedAt, id: scriptId, label: `“${label}” in ${place}` }
  }
  function tell(): void {
    const lastReported = localStorage.getItem(TOLD_KEY) ?? ''
    const stopped = Object.values(state.paneStatuses)
      .filter(({ detail, updatedAt }) => detail === ENDED_WITH_APP && updatedAt > lastReported)
      .flatMap(describe)
    if (!stopped.length) return
    localStorage.setItem(
      TOLD_KEY,
      stopped
        .map(({ updatedAt }) => updatedAt)
        .toSorted()
        .at(-1)!,
    )

    function runAgain({ id, key, label }: (typeof stopped)[number]): void {
      const run = async () => {
        const options = { inCheckout: true, focus: false }
        const pane = store.getFirstOpenScriptPane(key) ?? (await store.openScriptInDedicatedTab(id, options))
        if (pane) await store.runScript(pane.paneId)
      }
      void attempt(state, run, `Could not start ${label}.`)
    }
    const describeNotice = (scripts: typeof stopped) => ({
      title: `${ENDED_WITH_APP}: ${scripts.map(({ label }) => label).join(', ')}`,
      actions: [
        {
          label: scripts.length > 1 ? 'Run all again' : 'Run again',
          color: 'neutral' as const,
          variant: 'outline' as const,
          onClick() {
            stop()
            scripts.forEach(runAgain)
          },
        },
      ],
    })
    // The notice stays until it is closed, because the person may notice it late.
    toasts.add({ id: ID, icon: 'i-lucide-square', duration: 0, ...describeNotice(stopped) })
    /** Lists the stopped scripts that weren't started again meanwhile. A migration that was run by hand must not be repeated. */
    const listLeft = () => stopped.filter(({ key }) => paneStatusEntry(state, key)?.detail === ENDED_WITH_APP)
    const { stop } = watch(
      () => listLeft().length,
      () => {
        const left = listLeft()
        if (left.length) return toasts.update(ID, describeNotice(left))
        toasts.remove(ID)
        stop()
      },
      { flush: 'sync' },
    )
  }
  if (isRemoteControlClient()) return
  watch(
    () => store.arePaneStatusesKnown.value && state.ready,
    isKnown => isKnown && tell(),
    { immediate: true },
  )
}
