import { isVNode, watch } from 'vue'
import { formatShortcutLabel, useShortcutBindings } from '@/commands/shortcuts/shortcut-labels.ts'
import { announce } from '@/platform/announcer.ts'
import { type Toast, useToastQueue } from '@/platform/toast-queue.ts'

/** Reads toasts out to people who use a screen reader. The UI library's own announcements don't reach screen readers. */
export function sayToasts(): void {
  const { toasts } = useToastQueue()
  const bindings = useShortcutBindings()
  /** Returns the text of a title. If the title contains an image, its text is in the `text` prop. */
  const textOf = (text: Toast['title']): string =>
    typeof text === 'string' ? text : isVNode(text) ? (text.props?.text ?? '') : ''
  const said = new Map<string | number, string>()
  watch(toasts, current => {
    for (const id of said.keys()) if (!current.some(toast => toast.id === id)) said.delete(id)
    for (const { id, open, title, description, color, actions } of current) {
      // If only the description of a toast changes, for example to show progress, the toast isn't read out again.
      const name = textOf(title) || textOf(description)
      if (open === false || said.get(id) === name) continue
      said.set(id, name)
      const choices = (actions ?? []).flatMap(({ label }) => label ?? []).join(', ')
      // Mentions the key that moves the focus to the toast's buttons. Phones have none.
      const key = matchMedia('(pointer: coarse)').matches
        ? null
        : formatShortcutLabel(bindings.value.focusNotice)
      const way = choices && key ? `${choices}: ${key}` : choices
      const sentences = [textOf(title), textOf(description), way].filter(Boolean)
      announce(sentences.map(text => text.replace(/[^.!?…]$/, '$&.')).join(' '), {
        urgent: color === 'error',
      })
    }
  })
}
