import { until } from '@vueuse/core'
import { nextTick, watchEffect } from 'vue'
import { usePaneScope } from '@/components/Workspace/Panes/pane-scope.ts'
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
  /** The pane may be in another tab, which only becomes active after the text was sent. */
  async function lead(paneId: string): Promise<void> {
    await until(() => visiblePaneIds.value.has(paneId)).toBe(true, { timeout: SHOWN_MS })
    await nextTick()
    of.focus()
    // The text was appended, so the end of a long text is scrolled into view.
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
