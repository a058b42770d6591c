import { nextTick, watchEffect } from 'vue'
import { usePaneScope } from '@/components/Workspace/Panes/pane-scope.ts'
import { quoteContextAsMarkdown } from '@/model/workspace/panes/quote-context.ts'
import { useContextSinks } from '@/store/workspace/routing/context-sinks.ts'

/** Lets people send text from other panes into a field of this one. */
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
  if (!scope) return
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
      async accept(context) {
        of.append(quoteContextAsMarkdown(context))
        await nextTick()
        of.focus()
        return true
      },
    })
    onCleanup(remove)
  })
}
