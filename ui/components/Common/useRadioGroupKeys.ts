import { nextTick, type Ref } from 'vue'

export interface RadioGroupKeys<T> {
  select: (value: T) => void
  /** Tab reaches only the selected one, or the first when none is. */
  tabIndexOf: (index: number) => 0 | -1
  handleKeydown: (event: KeyboardEvent, index: number) => void
}

/** Arrow keys, Home and End for a group of radio buttons. `track` is the element that holds them. */
export function useRadioGroupKeys<T>(options: {
  values: () => readonly T[]
  model: Ref<T>
  track: Readonly<Ref<HTMLElement | null>>
}): RadioGroupKeys<T> {
  const { model, track, values } = options
  return {
    select: value => (model.value = value),
    tabIndexOf: index => (index === Math.max(0, values().indexOf(model.value)) ? 0 : -1),
    handleKeydown(event, index) {
      if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
      const { length } = values()
      const next = {
        ArrowLeft: (index + length - 1) % length,
        ArrowUp: (index + length - 1) % length,
        ArrowRight: (index + 1) % length,
        ArrowDown: (index + 1) % length,
        Home: 0,
        End: length - 1,
      }[event.key]
      if (next === undefined) return
      event.preventDefault()
      model.value = values()[next]!
      void nextTick(() => track.value?.querySelectorAll<HTMLElement>('[role="radio"]')[next]?.focus())
    },
  }
}
