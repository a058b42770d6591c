import type { PaneContext } from '@shared/ai/prompt-records.ts'
import { shallowRef } from 'vue'
import { parsePaneContextPayload } from '@/model/ai/prompt/pane-contexts.ts'

const TYPE = 'application/x-velmora-pane-context'
const MAX_JSON_LENGTH = 100_000

/** The text that is being dragged. If `bare` is true, the drag's own data (`dataTransfer`) doesn't contain it. */
const dragged = shallowRef<{ context: PaneContext; bare: boolean } | null>(null)

export function beginPaneContextDrag({ dataTransfer }: DragEvent, context: PaneContext): void {
  dragged.value = { context, bare: false }
  if (!dataTransfer) return
  dataTransfer.effectAllowed = 'copy'
  const json = JSON.stringify(context)
  if (json.length <= MAX_JSON_LENGTH) dataTransfer.setData(TYPE, json)
  dataTransfer.setData('text/plain', context.text)
}
/** Call for a drag that already has other data. The dragged text is then only kept in this module. */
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
    // The drag's data is missing or cut off. The text is then taken from `dragged`.
  }
  const isOurs = types.includes(TYPE) || dragged.value?.bare || !types.length
  return isOurs ? (dragged.value?.context ?? null) : null
}
