import { watch } from 'vue'

/** Who presses later than that has seen where the prompt is by now. */
const SEEN_MS = 1500

/**
 * Once an agent has its answer, the prompt makes room for the buttons below it. A hand that is on its way means the prompt,
 * and not the button that has come to its place: what is typed next would choose there. Hears presses on these buttons.
 */
export function useMovedPrompt(prompt: {
  isDocked: () => boolean
  field: () => HTMLElement | undefined
  write: () => void
}): (event: MouseEvent) => void {
  let place: DOMRect | undefined
  let movedAt = -Infinity
  // The page still is as it was.
  watch(prompt.isDocked, () => {
    place = prompt.field()?.getBoundingClientRect()
    movedAt = performance.now()
  })
  return event => {
    const { clientX: x, clientY: y, detail, type } = event
    const isOver = !place || performance.now() - movedAt > SEEN_MS
    // Keys press no place.
    if (isOver || !detail || x < place!.left || x > place!.right || y < place!.top || y > place!.bottom)
      return
    event.preventDefault()
    event.stopPropagation()
    if (type === 'click') prompt.write()
  }
}
