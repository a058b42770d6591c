import { isVNode, watch } from 'vue'
import { announce } from '@/platform/announcer.ts'
import { type Toast, useToastQueue } from '@/platform/toast-queue.ts'

/** Announces toasts to screen readers. The UI library's own announcer is hidden from them. */
export function sayToasts(): void {
  const { toasts } = useToastQueue()
  /** A title with an image has its text in the `text` prop. */
  const textOf = (text: Toast['title']): string =>
    typeof text === 'string' ? text : isVNode(text) ? (text.props?.text ?? '') : ''
  const said = new Map<string | number, string>()
  watch(toasts, current => {
    for (const id of said.keys()) if (!current.some(toast => toast.id === id)) said.delete(id)
    for (const { id, open, title, description, color, actions } of current) {
      // A toast that only updates its description, such as a progress count, isn't announced again.
      const name = textOf(title) || textOf(description)
      if (open === false || said.get(id) === name) continue
      said.set(id, name)
      const choices = (actions ?? []).flatMap(({ label }) => label ?? []).join(', ')
      // F8 focuses the toast's buttons; phones have no such key.
      const way = matchMedia('(pointer: coarse)').matches ? choices : choices && `${choices}: F8`
      const sentences = [textOf(title), textOf(description), way].filter(Boolean)
      announce(sentences.map(text => text.replace(/[^.!?…]$/, '$&.')).join(' '), {
        urgent: color === 'error',
      })
    }
  })
}
