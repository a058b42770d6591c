import { nextTick, type Ref } from 'vue'

export interface RadioGroupKeys<T> {
  /** Selects a value. Returns false if it is disabled. */
  select: (value: T) => boolean
  /** Only one button can be reached with Tab: the selected one, or else the first one that is enabled. */
  tabIndexOf: (index: number) => 0 | -1
  handleKeydown: (event: KeyboardEvent, index: number) => void
}

/** Lets the arrow keys, Home and End select in a group of radio buttons. `track` is the element around the buttons. */
export function useRadioGroupKeys<T>(options: {
  values: () => readonly T[]
  model: Ref<T>
  track: Readonly<Ref<HTMLElement | null>>
  isDisabled?: () => boolean
  isValueDisabled?: (value: T) => boolean
  onPick?: (value: T) => void
}): RadioGroupKeys<T> {
  const { isDisabled = () => false, isValueDisabled = () => false, model, track, values } = options
  const canSelect = (value: T) => !isDisabled() && !isValueDisabled(value)

  function select(value: T): boolean {
    if (!canSelect(value)) return false
    model.value = value
    options.onPick?.(value)
    return true
  }
  function findEnabled(start: number, step: 1 | -1): number {
    const { length } = values()
    for (let i = 0; i < length; i++) {
      const index = (start + i * step + length * 2) % length
      if (canSelect(values()[index]!)) return index
    }
    return -1
  }
  return {
    select,
    tabIndexOf(index) {
      const chosen = values().indexOf(model.value)
      const reached =
        chosen >= 0 && !isValueDisabled(values()[chosen]!)
          ? chosen
          : values().findIndex(value => !isValueDisabled(value))
      return index === reached ? 0 : -1
    },
    handleKeydown(event, index) {
      if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey || isDisabled()) return
      const move = {
        ArrowLeft: [index - 1, -1],
        ArrowRight: [index + 1, 1],
        Home: [0, 1],
        End: [values().length - 1, -1],
      }[event.key] as [number, 1 | -1] | undefined
      if (!move) return
      event.preventDefault()
      const next = findEnabled(...move)
      if (next < 0) return
      select(values()[next]!)
      void nextTick(() => track.value?.querySelectorAll<HTMLElement>('[role="radio"]')[next]?.focus())
    },
  }
}
