// Stands in for the kit's dialog everywhere (vite.config.ts resolves the name to this file).
import KitModal from '@nuxt/ui/components/Modal.vue'
import { defineComponent, h, mergeProps, provide } from 'vue'
import { isPressKey, SETTLE_MS } from '@/components/Common/Keyboard/haste.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { noteWordsAtRisk } from '@/store/app/words-at-risk.ts'
import { changesInDialog } from './dialog-changes.ts'

type Field = HTMLInputElement | HTMLTextAreaElement
/** What is written elsewhere in a dialog only searches. */
const FIELDS = 'form input, textarea'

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
  },
  emits: ['update:open'],
  setup(props, { attrs, emit, slots }) {
    /** What the fields held before somebody wrote in them. */
    const originals = new Map<Field, string>()
    const changes = new Set<() => boolean>()
    provide(changesInDialog, changes)
    const hasWords = () =>
      [...changes].some(isChanged => isChanged()) ||
      [...originals].some(([field, original]) => field.isConnected && field.value !== original)
    const name = () => (typeof attrs.title === 'string' ? attrs.title : 'a dialog')
    noteWordsAtRisk(() => (hasWords() ? name() : null))
    async function change(open: boolean): Promise<void> {
      const isMeant =
        open ||
        props.dataKeepsWords ||
        !hasWords() ||
        (await askConfirmation({
          title: 'Discard changes',
          description: 'What you wrote is lost.',
          confirmLabel: 'Discard',
          confirmColor: 'error',
        }))
      if (isMeant === true) emit('update:open', open)
    }
    let shownAt = -Infinity
    /** Who presses again at once means what opened the dialog. */
    const isHasty = ({ isTrusted, timeStamp }: Event) => isTrusted && timeStamp - shownAt < SETTLE_MS
    const content = {
      onOpenAutoFocus: () => void (shownAt = performance.now()),
      onKeydownCapture(event: KeyboardEvent) {
        if (!isPressKey(event) || !isHasty(event) || !(event.target as Element).closest('button')) return
        event.preventDefault()
        event.stopPropagation()
      },
      onBeforeinput({ target }: Event) {
        const field = target as Field
        if (field.matches(FIELDS) && !originals.has(field)) originals.set(field, field.value)
      },
      onPointerDownOutside(event: CustomEvent<{ originalEvent: PointerEvent }>) {
        const press = event.detail.originalEvent
        if (!hasWords() && !isHasty(press)) return
        event.preventDefault()
        // The keyboard stays where it is, too. By touch that is told only after it was lifted.
        if (press.pointerType !== 'touch')
          addEventListener('mousedown', press => press.preventDefault(), { capture: true, once: true })
      },
    }
    return () =>
      h(
        KitModal as object,
        {
          ...attrs,
          content: mergeProps(content, { ...(attrs.content as object) }),
          'onUpdate:open': change,
        },
        slots,
      )
  },
})
