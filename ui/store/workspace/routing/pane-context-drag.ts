import type { PaneContext } from '@shared/ai/prompt-records.ts'
import { shallowRef } from 'vue'
import { parsePaneContextPayload } from '@/model/ai/prompt/pane-contexts.ts'

const TYPE = 'application/x-velmora-pane-context'
const MAX_JSON_LENGTH = 100_000

/** The current drag. `bare` means that its `dataTransfer` doesn't contain the context. */
const dragged = shallowRef<{ context: PaneContext; bare: boolean } | null>(null)

export function beginPaneContextDrag({ dataTransfer }: DragEvent, context: PaneContext): void {
  dragged.value = { context, bare: false }
  if (!dataTransfer) return
  dataTransfer.effectAllowed = 'copy'
  const json = JSON.stringify(context)
  if (json.length <= MAX_JSON_LENGTH) dataTransfer.setData(TYPE, json)
  dataTransfer.setData('text/plain', context.text)
}
/** For drags that already carry other data. */
export function announcePaneContextDrag(context: PaneContext): void {
  dragged.value = { context, bare: true }
}
export function endPaneContextDrag(): void {
  dragged.value = null
}
export const isPaneContextDragActive = (): boolean => dragged.value !== null
export const carriesPaneContext = ({ dataTransfer }: DragEvent): boolean =>
  isPaneContextDragActive() || !!dataTransfer?.types.includes(TYPE)

export function paneContextFromDrag({ dataTransfer }: DragEvent): PaneContext | null {
  const types = dataTransfer?.types ?? []
  try {
    const context = parsePaneContextPayload(JSON.parse(dataTransfer?.getData(TYPE) || 'null'))
    if (context) return context
  } catch {
    // Missing or truncated data: `dragged` has the context.
  }
  const isOurs = types.includes(TYPE) || dragged.value?.bare || !types.length
  return isOurs ? (dragged.value?.context ?? null) : null
}
