import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { type Editor, Extension, type Range } from '@tiptap/core'
import { PluginKey } from '@tiptap/pm/state'
import Suggestion from '@tiptap/suggestion'
import { computed, ref, shallowRef, watch } from 'vue'
import type { TaskStatusDisplay } from '@/model/tasks/task-display.ts'

export interface SuggestionRow {
  key: string
  label: string
  description?: string
  /** Stands before the label: an icon, an emoji, or somebody's face. */
  icon?: string
  emoji?: string
  agent?: AgentDefinition
  isOrvo?: true
  taskStatus?: TaskStatusDisplay
  isCode?: boolean
  isMuted?: boolean
  disabled?: boolean
  /** Bears a tick. */
  isInForce?: boolean
  /** Isn't chosen by a key before somebody goes to it. */
  isLastResort?: boolean
  /** Is chosen before the rows above it that answer the query less well. */
  isBestMatch?: boolean
  /** Rows with the same heading stand together below it; an empty one is only a line. */
  heading?: string
  /** Puts the choice in place of what was typed. */
  pick: (editor: Editor, range: Range, how: { withShift: boolean }) => void
}
/** A list at the cursor, as its view draws it. */
export interface SuggestionMenu {
  readonly label: string
  readonly isSmall: boolean
  readonly open: boolean
  readonly rows: readonly SuggestionRow[]
  /** What stands there when nothing fits. */
  readonly emptyText: string
  /** -1 while none is chosen. */
  readonly active: number
  /** The next Enter is for the list. */
  readonly takesKeys: boolean
  readonly caret: DOMRect | null
  pick: (index: number, how?: { withShift: boolean }) => void
  highlight: (index: number) => void
}
interface Match {
  query: string
  range: Range
  editor: Editor
}

/** Offers what fits to the text after a trigger character. What is offered may change while the list is open. */
export function createSuggestionExtension(options: {
  name: string
  char: string
  label: string
  /** For short rows. */
  isSmall?: boolean
  rows: (query: string) => readonly SuggestionRow[]
  emptyText?: (query: string) => string
  /** More rows are on their way. */
  isSearching?: () => boolean
  /** False where the character means itself. */
  isOffered?: (textBefore: string) => boolean
  /** Only the best match is chosen before an arrow key: Enter still sends. */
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
      // Others may come before it: threads stand in the order of their news.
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
    // The same place in another list is another row; but who went into the list stays there while typing on.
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
  /** Enter that was pressed before the rows were found. The first row is chosen then, unless the text has changed. */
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
  const pickByKey = ({ key, shiftKey }: KeyboardEvent) =>
    menu.pick(active.value, { withShift: key === 'Enter' && shiftKey })

  const menu: SuggestionMenu = {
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
      // What can't be done now must not be told to an agent instead.
      const isRefused = rows.value.length > 0 && rows.value.every(({ disabled }) => disabled)
      return open.value && (active.value >= 0 || isRefused || isEarly())
    },
    get caret() {
      return caret.value
    },
    pick(index: number, how = { withShift: false }) {
      const { editor, range } = match.value ?? {}
      if (editor && range && isFree(index)) rows.value[index]!.pick(editor, range, how)
    },
    highlight(index: number) {
      if (!options.requiresNavigation && isFree(index)) choose(index)
    },
  }

  const extension = Extension.create({
    name: options.name,
    // Before the editor's own keys: Enter picks instead of breaking the line.
    priority: 1000,
    onFocus: () => void (hasFocus.value = true),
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
          // Only typing opens it: a prompt that was put back may end in a mention, and the next Enter sends it.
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
