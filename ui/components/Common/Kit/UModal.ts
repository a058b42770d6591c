// Replaces the UI library's dialog (vite.config.ts resolves the name to this file).
import KitModal from '@nuxt/ui/components/Modal.vue'
import { defineComponent, h, inject, mergeProps, provide } from 'vue'
import { keptInDialog } from '@/components/Common/Panes/useKeptWords.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { noteWordsAtRisk } from '@/store/app/words-at-risk.ts'
import { changesInDialog } from './dialog-changes.ts'
import { FadingBox } from './FadingBox.ts'

type Field = HTMLInputElement | HTMLTextAreaElement
/** Fields with text that would be lost with the dialog. Inputs outside a form are only for searching. */
const FIELDS = 'form input, textarea'
/** Elements that get the initial focus, in order of preference. The UI library would focus the close button. */
const FIRST_STOPS = [
  '[data-autofocus], [autofocus]:not(:disabled)',
  `:is(${FIELDS}):read-write`,
  '[data-slot="body"] :is(button, input, select, [tabindex="0"]):not([tabindex="-1"], :disabled)',
]

function focusFirstStop(event: Event): void {
  if (event.defaultPrevented) return
  const dialog = event.target as Element
  const stop = FIRST_STOPS.map(stops => dialog.querySelector<HTMLElement>(stops)).find(Boolean)
  if (!stop) return
  event.preventDefault()
  stop.focus()
}

/** A dialog that protects unsaved text: a press outside doesn't close it then, and Escape asks for confirmation. */
export default defineComponent({
  name: 'UModal',
  inheritAttrs: false,
  props: {
    /** Whether closing loses no text, as it is stored or being sent. */
    dataKeepsWords: Boolean,
    /** Whether the dialog needs an explicit answer. A press outside doesn't close it then. */
    dataNeedsAnswer: Boolean,
  },
  emits: ['update:open'],
  setup(props, { attrs, emit, slots }) {
    /** Texts of the fields before they were edited. */
    const originals = new Map<Field, string>()
    const changes = new Set<() => boolean>()
    provide(changesInDialog, changes)
    const isKeptWritten = inject(keptInDialog, null)
    const hasWords = () =>
      isKeptWritten?.() ||
      [...changes].some(isChanged => isChanged()) ||
      [...originals].some(([field, original]) => field.isConnected && field.value !== original)
    const name = () => (typeof attrs.title === 'string' ? attrs.title : 'a dialog')
    noteWordsAtRisk(() => (!isKeptWritten && !props.dataKeepsWords && hasWords() ? name() : null))
    const mayDiscard = () =>
      askConfirmation({
        title: 'Discard what you wrote?',
        description: `It is lost with “${name()}”.`,
        confirmLabel: 'Discard',
        confirmColor: 'error',
      })
    async function change(open: boolean): Promise<void> {
      const isSafe = open || props.dataKeepsWords || !hasWords()
      if (isSafe || (await mayDiscard()) === true) emit('update:open', open)
    }
    function closeByClick(): void {
      const press = new AbortController()
      const { signal } = press
      addEventListener('click', ({ detail }) => detail < 2 && void change(false), { once: true, signal })
      // After a press that was dragged out of the window, no click follows. The next press is another one.
      addEventListener('pointerdown', () => press.abort(), { capture: true, signal })
    }
    const content = {
      as: attrs.transition === false ? undefined : FadingBox,
      onBeforeinput({ target }: Event) {
        const field = target as Field
        if (field.matches(FIELDS) && !originals.has(field)) originals.set(field, field.value)
      },
      async onPointerDownOutside(event: Event) {
        if (hasWords() || props.dataNeedsAnswer) event.preventDefault()
        // The UI library's own handlers run next. They refuse the press while a dialog is saving, for example.
        await Promise.resolve()
        if (event.defaultPrevented) return
        // The click closes the dialog, not the press before it: only a click tells whether it is the second one of the double
        // click that has opened the dialog.
        event.preventDefault()
        closeByClick()
      },
    }
    return () =>
      h(
        KitModal as object,
        {
          ...attrs,
          content: mergeProps({ ...(attrs.content as object) }, content, { onOpenAutoFocus: focusFirstStop }),
          'onUpdate:open': change,
        },
        slots,
      )
  },
})
