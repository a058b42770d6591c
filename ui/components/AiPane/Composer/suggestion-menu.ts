import { type Editor, Extension, type Range } from '@tiptap/core'
import { PluginKey } from '@tiptap/pm/state'
import Suggestion from '@tiptap/suggestion'
import { shallowReactive } from 'vue'

export interface SuggestionRow {
  key: string
  label: string
  description?: string
  icon?: string
  isCode?: boolean
  /** Rows with the same heading stand together below it. */
  heading?: string
  /** Puts the choice in place of what was typed. */
  pick: (editor: Editor, range: Range) => void
}
/** A list at the cursor, as its view draws it. */
export interface SuggestionMenu {
  open: boolean
  rows: readonly SuggestionRow[]
  active: number
  caret: DOMRect | null
  pick: (index: number) => void
}

/** Offers what fits to the text after a trigger character. */
export function createSuggestionMenu(options: {
  name: string
  char: string
  startOfLine?: boolean
  rows: (query: string) => readonly SuggestionRow[] | Promise<readonly SuggestionRow[]>
}): { extension: Extension; menu: SuggestionMenu } {
  const menu: SuggestionMenu = shallowReactive({
    open: false,
    rows: [],
    active: 0,
    caret: null,
    pick: () => {},
  })
  const close = () => Object.assign(menu, { open: false, rows: [] })

  const extension = Extension.create({
    name: options.name,
    // Before the editor's own keys: Enter picks instead of breaking the line.
    priority: 1000,
    addProseMirrorPlugins() {
      const { editor } = this
      return [
        Suggestion<SuggestionRow, SuggestionRow>({
          editor,
          char: options.char,
          startOfLine: options.startOfLine ?? false,
          pluginKey: new PluginKey(options.name),
          items: async ({ query }) => [...(await options.rows(query))],
          command: ({ props, range }) => props.pick(editor, range),
          render: () => {
            const show = (props: {
              items: SuggestionRow[]
              command: (row: SuggestionRow) => void
              clientRect?: (() => DOMRect | null) | null
            }) =>
              Object.assign(menu, {
                open: props.items.length > 0,
                rows: props.items,
                active: Math.min(menu.active, Math.max(0, props.items.length - 1)),
                caret: props.clientRect?.() ?? null,
                pick: (index: number) => {
                  const row = props.items[index]
                  if (row) props.command(row)
                },
              })
            return {
              onStart(props) {
                menu.active = 0
                show(props)
              },
              onUpdate: show,
              onExit: close,
              onKeyDown({ event }) {
                if (!menu.open || event.isComposing) return false
                const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
                if (step) menu.active = (menu.active + step + menu.rows.length) % menu.rows.length
                else if (event.key === 'Enter' || event.key === 'Tab') menu.pick(menu.active)
                else if (event.key === 'Escape') close()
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
  return { extension, menu }
}
