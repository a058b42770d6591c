// Stands in for the kit's dialog everywhere (vite.config.ts resolves the name to this file).
import KitModal from '@nuxt/ui/components/Modal.vue'
import { defineComponent, h, inject, mergeProps, provide } from 'vue'
import { keptInDialog } from '@/components/Common/Panes/useKeptWords.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { noteWordsAtRisk } from '@/store/app/words-at-risk.ts'
import { changesInDialog } from './dialog-changes.ts'
import { FadingBox } from './FadingBox.ts'

type Field = HTMLInputElement | HTMLTextAreaElement
/** What is written elsewhere in a dialog only searches. */
const FIELDS = 'form input, textarea'
const WRITTEN_IN = `:is(${FIELDS}):read-write`

/** The kit would begin at the cross, and a field with "autofocus" only comes a moment later, when a quick hand has begun its name. */
function beginInField(event: Event): void {
  if (event.defaultPrevented) return
  const dialog = event.target as Element
  const field = dialog.querySelector<Field>('[data-autofocus]') ?? dialog.querySelector<Field>(WRITTEN_IN)
  if (!field) return
  event.preventDefault()
  field.focus()
}

/**
 * A click beside a dialog and Escape are easily slips: the one closes none in which something was written,
 * the other asks first. Only "Cancel" says that nothing of it is wanted.
 */
export default defineComponent({
  name: 'UModal',
  inheritAttrs: false,
  props: {
    /** What was written is there again the next time, or under way: closing loses nothing. */
    dataKeepsWords: Boolean,
    /** No press beside it is an answer. */
    dataNeedsAnswer: Boolean,
  },
  emits: ['update:open'],
  setup(props, { attrs, emit, slots }) {
    /** What the fields held before somebody wrote in them. */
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
    async function change(open: boolean): Promise<void> {
      const isMeant =
        open ||
        props.dataKeepsWords ||
        !hasWords() ||
        (await askConfirmation({
          title: 'Discard what you wrote?',
          description: `It is lost with “${name()}”.`,
          confirmLabel: 'Discard',
          confirmColor: 'error',
        }))
      if (isMeant !== true) return
      emit('update:open', open)
    }
    const content = {
      as: attrs.transition === false ? undefined : FadingBox,
      onBeforeinput({ target }: Event) {
        const field = target as Field
        if (field.matches(FIELDS) && !originals.has(field)) originals.set(field, field.value)
      },
      onPointerDownOutside(event: Event) {
        if (hasWords() || props.dataNeedsAnswer) event.preventDefault()
      },
    }
    return () =>
      h(
        KitModal as object,
        {
          ...attrs,
          content: mergeProps(content, { ...(attrs.content as object) }, { onOpenAutoFocus: beginInField }),
          'onUpdate:open': change,
        },
        slots,
      )
  },
})
