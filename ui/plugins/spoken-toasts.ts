import { isVNode, watch } from 'vue'
import { announce } from '@/platform/announcer.ts'
import { type Toast, useToastQueue } from '@/platform/toast-queue.ts'

/** The kit's own announcer of toasts is hidden from those it is for. */
export function sayToasts(): void {
  const { toasts } = useToastQueue()
  /** A title with a picture in it has its words in a property of their own. */
  const textOf = (text: Toast['title']): string =>
    typeof text === 'string' ? text : isVNode(text) ? (text.props?.text ?? '') : ''
  const said = new Map<string | number, string>()
  watch(toasts, current => {
    for (const id of said.keys()) if (!current.some(toast => toast.id === id)) said.delete(id)
    for (const { id, open, title, description, color, actions } of current) {
      // What only counts on, such as the files still to come, isn't said again.
      const name = textOf(title) || textOf(description)
      if (open === false || said.get(id) === name) continue
      said.set(id, name)
      const choices = (actions ?? []).flatMap(({ label }) => label ?? []).join(', ')
      // With a key that a phone doesn't have.
      const way = matchMedia('(pointer: coarse)').matches ? choices : choices && `${choices}: F8`
      const sentences = [textOf(title), textOf(description), way].filter(Boolean)
      announce(sentences.map(text => text.replace(/[^.!?…]$/, '$&.')).join(' '), {
        urgent: color === 'error',
      })
    }
  })
}
