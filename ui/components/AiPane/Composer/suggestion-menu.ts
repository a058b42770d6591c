import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { type Editor, Extension, type Range } from '@tiptap/core'
import { PluginKey } from '@tiptap/pm/state'
import Suggestion from '@tiptap/suggestion'
import { computed, ref, shallowRef, watch } from 'vue'
import type { TaskStatusDisplay } from '@/model/tasks/task-display.ts'
import { announce } from '@/platform/announcer.ts'

export interface SuggestionRow {
  key: string
  label: string
  description?: string
  icon?: string
  emoji?: string
  agent?: AgentDefinition
  isOrvo?: true
  taskStatus?: TaskStatusDisplay
  isCode?: boolean
  isMuted?: boolean
  disabled?: boolean
  /** Whether the option is the current one. It gets a tick. */
  isInForce?: boolean
  /** Whether the row is never highlighted at first, such as the one that creates a new agent. */
  isLastResort?: boolean
  /** Whether the row is highlighted at first, even if rows that match less well are above it. */
  isBestMatch?: boolean
  /** Rows with the same heading are adjacent. An empty heading shows a separator. */
  heading?: string
  /** Replaces the typed query with this suggestion. */
  pick: (editor: Editor, range: Range, how: Picked) => void
}
interface Picked {
  withShift: boolean
  /** Enter was pressed, not Tab or the mouse. */
  byEnter?: boolean
}
export interface SuggestionMenu {
  /** Id of the list's element. Rows have the id `<id>-<index>`. */
  readonly id: string
  readonly label: string
  readonly isSmall: boolean
  readonly open: boolean
  readonly rows: readonly SuggestionRow[]
  readonly emptyText: string
  /** Index of the highlighted row; -1 if there is none. */
  readonly active: number
  /** Whether Enter picks a row instead of sending the prompt. */
  readonly takesKeys: boolean
  readonly caret: DOMRect | null
  pick: (index: number, how?: Picked) => void
  highlight: (index: number) => void
}
interface Match {
  query: string
  range: Range
  editor: Editor
}

/** Suggestions after a trigger character. The rows may change while the list is open. */
export function createSuggestionExtension(options: {
  name: string
  char: string
  label: string
  isSmall?: boolean
  rows: (query: string) => readonly SuggestionRow[]
  emptyText?: (query: string) => string
  isSearching?: () => boolean
  /** Whether the trigger character opens the list here. Elsewhere, such as within a word, it is plain text. */
  isOffered?: (textBefore: string) => boolean
  /**
   * At first only a row with `isBestMatch` is highlighted. Without one, Enter sends the prompt until an arrow key enters the
   * list.
   */
  requiresNavigation?: boolean
}): { extension: Extension; menu: SuggestionMenu; query: Readonly<{ value: string | null }> } {
  const match = shallowRef<Match | null>(null)
  const hasFocus = ref(false)
  const caret = shallowRef<DOMRect | null>(null)
  const chosen = shallowRef<{ index: number; key: string } | null>(null)

  const rows = computed(() => (match.value ? options.rows(match.value.query) : []))
  const emptyText = computed(() => (match.value && options.emptyText?.(match.value.query)) || '')
  const open = computed(() => !!match.value && hasFocus.value && (rows.value.length > 0 || !!emptyText.value))
  const isFree = (index: number) => !!rows.value[index] && !rows.value[index].disabled
  const active = computed(() => {
    if (chosen.value) {
      // Find the selected row by its key. Its index may have changed, as threads are ordered by their last activity.
      const { index, key } = chosen.value
      const now = rows.value.findIndex(row => row.key === key)
      if (isFree(now < 0 ? index : now)) return now < 0 ? index : now
      if (options.requiresNavigation) return rows.value.length - 1
    }
    const best = rows.value.findIndex(({ disabled, isBestMatch }) => !disabled && isBestMatch)
    if (best >= 0 || options.requiresNavigation) return best
    return rows.value.findIndex(({ disabled, isLastResort }) => !disabled && !isLastResort)
  })
  watch([() => match.value?.query, () => rows.value.length > 0], ([query, hasRows]) => {
    // Typing resets the selection, except in lists that are entered with the arrow keys.
    if (query === undefined || !hasRows || !options.requiresNavigation) chosen.value = null
  })

  function choose(index: number): void {
    chosen.value = { index, key: rows.value[index]!.key }
  }
  function move(step: 1 | -1): void {
    const count = rows.value.length
    const from = active.value < 0 ? (step > 0 ? -1 : count) : active.value
    for (let i = 1; i <= count; i++) {
      const next = (from + step * i + count * 2) % count
      if (!isFree(next)) continue
      choose(next)
      return
    }
  }
  /**
   * Enter was pressed while the search was still running. The first result is picked as soon as there is one, unless the text
   * changes.
   */
  let early: KeyboardEvent | null = null
  const isEarly = () =>
    !!options.isSearching?.() && chosen.value === null && !rows.value[active.value]?.isBestMatch
  watch(
    () => match.value && options.isSearching?.(),
    isSearching => {
      if (isSearching) return
      if (early && active.value >= 0) pickByKey(early)
      early = null
    },
  )
  function pickByKey({ key, shiftKey }: KeyboardEvent): void {
    // Screen readers don't read a text that is inserted into the prompt.
    if (isFree(active.value)) announce(rows.value[active.value]!.label)
    menu.pick(active.value, { withShift: key === 'Enter' && shiftKey, byEnter: key === 'Enter' })
  }

  const menu: SuggestionMenu = {
    // All prompts share this id, because only the focused one shows its list.
    id: `suggestions-${options.name}`,
    label: options.label,
    isSmall: options.isSmall ?? false,
    get open() {
      return open.value
    },
    get rows() {
      return rows.value
    },
    get emptyText() {
      return emptyText.value
    },
    get active() {
      return active.value
    },
    get takesKeys() {
      // If all matching commands are disabled, Enter must not send the command to the agent as text.
      const isRefused = rows.value.length > 0 && rows.value.every(({ disabled }) => disabled)
      return open.value && (active.value >= 0 || isRefused || isEarly())
    },
    get caret() {
      return caret.value
    },
    pick(index: number, how: Picked = { withShift: false }) {
      const { editor, range } = match.value ?? {}
      if (editor && range && isFree(index)) rows.value[index]!.pick(editor, range, how)
    },
    highlight(index: number) {
      if (!options.requiresNavigation && isFree(index)) choose(index)
    },
  }

  let field: HTMLElement | undefined
  // While the list is open, the prompt is a combobox. Otherwise screen readers don't read the highlighted row, which Enter picks.
  watch(
    [open, active],
    ([isOpen, index]) => {
      const combobox = {
        'aria-autocomplete': 'list',
        'aria-haspopup': 'listbox',
        'aria-expanded': 'true',
        'aria-controls': menu.id,
        'aria-activedescendant': index >= 0 && `${menu.id}-${index}`,
      }
      field?.setAttribute('role', isOpen ? 'combobox' : 'textbox')
      for (const [name, value] of Object.entries(combobox))
        if (isOpen && value) field?.setAttribute(name, value)
        else field?.removeAttribute(name)
    },
    { flush: 'post' },
  )
  // Screen readers read only highlighted rows, so a list without one is announced.
  watch(
    () => {
      if (!open.value || active.value >= 0) return ''
      const { length } = rows.value
      return length ? `${options.label}: ${length}. Arrow Down enters the list.` : emptyText.value
    },
    text => announce(text),
  )

  const extension = Extension.create({
    name: options.name,
    // Handle keys before the editor does, so that Enter picks a row instead of breaking the line.
    priority: 1000,
    onFocus({ event }) {
      field = event.currentTarget as HTMLElement
      hasFocus.value = true
    },
    onBlur: () => void (hasFocus.value = false),
    addProseMirrorPlugins() {
      const { editor } = this
      const pluginKey = new PluginKey<{ active: boolean }>(options.name)
      return [
        Suggestion({
          editor,
          char: options.char,
          pluginKey,
          allow: ({ range, state }) =>
            options.isOffered?.(state.doc.textBetween(0, range.from, '\n')) ?? true,
          // Open on typing only. A restored prompt may end in a mention, and the next Enter must send it.
          shouldShow: ({ editor: now, transaction }) =>
            transaction.docChanged
              ? !transaction.getMeta('preventUpdate')
              : pluginKey.getState(now.state)?.active === true,
          render: () => {
            const show = (props: {
              query: string
              range: Range
              clientRect?: (() => DOMRect | null) | null
            }) => {
              if (props.query !== match.value?.query) early = null
              match.value = { editor, query: props.query, range: props.range }
              caret.value = props.clientRect?.() ?? null
            }
            return {
              onStart: show,
              onUpdate: show,
              onExit() {
                match.value = null
                early = null
              },
              onKeyDown({ event }) {
                if (!open.value || event.isComposing) return false
                const step = ({ ArrowDown: 1, ArrowUp: -1 } as const)[event.key]
                if (event.key === 'Escape') {
                  event.stopPropagation()
                  return true
                }
                const chooses = event.key === 'Enter' || event.key === 'Tab'
                if (step && rows.value.length) move(step)
                else if (chooses && isEarly()) early = event
                else if (chooses && menu.takesKeys) pickByKey(event)
                else return false
                event.preventDefault()
                event.stopPropagation()
                return true
              },
            }
          },
        }),
      ]
    },
  })
  return { extension, menu, query: computed(() => match.value?.query ?? null) }
}
