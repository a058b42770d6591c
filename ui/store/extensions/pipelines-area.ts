/*
 * Keeps a summary of pipelines in the app state and passes requests to refresh, open and list them
 * to the backend. The summary is dropped and requested again whenever the feature is switched on
 * or off or the backend changes its status or generation. A change event from the backend causes a
 * reload only if its revision differs from that of the summary held, which is also the case while
 * there is none.
 */
import { toErrorMessage } from '@shared/errors.ts'
import type { PipelineChannel } from '@shared/extensions/permissions.ts'
import type { PipelineRow, PipelineRun, PipelinesPage, PipelinesQuery } from '@shared/extensions/pipelines.ts'
import { computed, type ComputedRef, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import type { StoreArea } from '../app/store-area.ts'
import { lateArea } from '../late-area.ts'

export interface PipelinesOperations {
  enabled: ComputedRef<boolean>
  refreshPipelines: (channel: PipelineChannel, projectId?: string) => void
  openPipelineRun: (row: PipelineRow, run: PipelineRun, action: 'pane' | 'browser') => Promise<void>
  listPipelines: (query: PipelinesQuery) => Promise<PipelinesPage>
}

/** Shows builds and deployments that extensions report. They are only loaded if the person has enabled their button. */
function createPipelinesArea(state: AppState): StoreArea<PipelinesOperations> {
  const enabled = computed(
    () => state.settings.pipelinesRail && state.settings.extensionsEnabled && !isRemoteControlClient(),
  )
  let newest = 0
  async function reload(): Promise<void> {
    // Counted before the check below, so that even a call that requests nothing outdates the
    // replies still under way.
    const own = ++newest
    if (!enabled.value || state.backendHealth.status !== 'ready') return
    // If this fails, the last summary stays visible.
    const summary = await invokeBackend('pipelines_summary', {}).catch(() => null)
    // Replies can arrive out of order. Only the one to the latest request is stored.
    if (summary && own === newest) state.pipelinesSummary = summary
  }
  watch(
    () => [enabled.value, state.backendHealth.status, state.backendHealth.generation],
    () => {
      newest++
      // A summary from an earlier backend generation must not stay visible while the new one
      // loads, or after that request fails.
      state.pipelinesSummary = null
      void reload()
    },
    { immediate: true, flush: 'sync' },
  )
  return {
    operations: {
      enabled,
      refreshPipelines(channel, projectId) {
        // Nothing waits for this request, and its failure is ignored.
        if (enabled.value)
          invokeBackend('pipelines_refresh', { channel, ...(projectId && { projectId }) }).catch(() => {})
      },
      async openPipelineRun({ key: rowKey }, { runId }, action) {
        if (!enabled.value) return
        // A failure ends up in the app's error state, so the promise resolves either way.
        await invokeBackend('pipelines_open', { rowKey, runId, action }).catch((error: unknown) => {
          state.error = toErrorMessage(error)
        })
      },
      listPipelines(query) {
        // Leaves out filters that aren't set. Undefined and empty text are dropped, while 0 and
        // false are still sent.
        const given = Object.entries(query).filter(([, value]) => value !== undefined && value !== '')
        return invokeBackend('pipelines_list', Object.fromEntries(given) as unknown as PipelinesQuery)
      },
    },
    events: {
      'pipelines:changed': ({ revision }) => revision !== state.pipelinesSummary?.revision && reload(),
      'extensions:changed': reload,
    },
  }
}

export const usePipelines = lateArea(createPipelinesArea)
