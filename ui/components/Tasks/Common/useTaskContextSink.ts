import { until } from '@vueuse/core'
import { nextTick, watchEffect } from 'vue'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { quoteContextAsMarkdown } from '@/model/workspace/panes/quote-context.ts'
import { useContextSinks } from '@/store/workspace/routing/context-sinks.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const SHOWN_MS = 2000

export function useTaskContextSink(of: {
  sinkId: string
  label: () => string
  detail: () => string
  icon: string
  append: (text: string) => void
  focus: () => unknown
  enabled?: () => boolean
}): void {
  const scope = usePaneScope()
  const { visiblePaneIds } = useVelmora()
  if (!scope) return
  /** Shows where the text was added. The pane may be in another tab, which appears only a moment later. */
  async function lead(paneId: string): Promise<void> {
    await until(() => visiblePaneIds.value.has(paneId)).toBe(true, { timeout: SHOWN_MS })
    await nextTick()
    of.focus()
    // The text was added at the end, so scroll there.
    document.activeElement?.lastElementChild?.scrollIntoView({ block: 'nearest' })
  }
  watchEffect(onCleanup => {
    if (of.enabled?.() === false) return
    const { paneId } = scope
    const remove = useContextSinks().register(paneId, {
      sinkId: of.sinkId,
      paneId,
      get tabId() {
        return scope.tabId
      },
      get label() {
        return of.label()
      },
      get detail() {
        return of.detail()
      },
      icon: of.icon,
      routing: 'explicit',
      accepts: '*',
      accept(context) {
        of.append(quoteContextAsMarkdown(context))
        void lead(paneId)
        return true
      },
    })
    onCleanup(remove)
  })
}
