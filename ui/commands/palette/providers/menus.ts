import type { DropdownMenuItem } from '@nuxt/ui'
import { listOfferedMenus, type OfferedMenu } from '../offered-menus.ts'
import type { CommandPaletteItem } from '../palette-item.ts'
import { menuOfRow } from '../palette-store.ts'
import { holdsWordOf } from '../search-ranking.ts'

/** Ids of items with fixed labels, as opposed to names of branches and commits. */
const COMMANDS =
  /^(?:add-project-script:|ai:new|automation:new$|git:(?!branch:|commit-diff:|worktree:)|system:|task:(?:board|new):)/
/** Items with these words in their label are found only by a query with that word. */
const SAID = /^(?:all|settings)$/
/** Marks items that open a dialog. */
const ELLIPSIS = /\s*(?:…|\.{3})$/
const wordsOf = (label: string) => label.replace(ELLIPSIS, '')
/** Additional search words for destructive items, which menus show in red. */
const ENDS_IT = ['delete', 'remove']

function toItem(item: DropdownMenuItem, id: string): CommandPaletteItem | null {
  const { checked, children, class: look, disabled, icon, label = '', loading, onSelect, type } = item
  const inner = (children as DropdownMenuItem[] | DropdownMenuItem[][] | undefined)?.flat()
  if (type === 'label' || type === 'separator' || !(onSelect || inner)) return null
  return {
    id,
    kind: 'system',
    label,
    description: item.description,
    suffix: checked ? 'Chosen' : undefined,
    icon: checked ? 'i-lucide-check' : typeof icon === 'string' && icon ? icon : 'i-lucide-dot',
    disabled: !!(disabled || loading),
    paneOpen: look === 'pane-open-target',
    ...(inner && { children: inner.flatMap(one => toItem(one, `${id}:${one.label}`) ?? []) }),
    onSelect: () => onSelect?.(new Event('select')),
  }
}

/** Adds the object's name to the label, as many objects have the same menu. */
function nameItem(item: CommandPaletteItem, isEnd: boolean, menu: OfferedMenu): CommandPaletteItem {
  const { description, isChosen, isInHand, kind = '', name, projectId } = menu
  const words = wordsOf(item.label)
  const own = words.toLowerCase().split(' ')
  const verbs = [own[0]!, ...(isEnd ? ENDS_IT : [])]
  const nouns = kind.split(' ')
  // Each half of "Review & merge" is a name of its own.
  const names = new Set([words, ...words.split(' & ')])
  return {
    ...item,
    label: name ? `${words}: ${name}${words === item.label ? '' : '…'}` : item.label,
    description: item.description ?? description,
    search: {
      // An item of the selection ranks by `isInHand` alone.
      projectId: isInHand ? null : projectId,
      isInHand,
      isFromMenu: !isChosen,
      // A query with only the object's type or name looks for the object and not for its menu.
      onlyFor:
        own.find(word => SAID.test(word)) ??
        [...own.filter(word => !nouns.includes(word)), ...verbs].join(' '),
      fields: {
        label: [...names].map(one => `${one} (${name})`),
        context: [kind, ...verbs.flatMap(verb => nouns.map(noun => `${verb} ${noun}`))],
        description: [description, name],
      },
    },
  }
}

/** Finds the menu items for a query. Menus are read once, and items are created only for matching entries. */
export type FindMenuItems = (query: string) => readonly (readonly CommandPaletteItem[])[]

/** Makes the menus of visible objects, projects and worktrees searchable, except for actions that are already in `others`. */
export function readMenus(others: readonly CommandPaletteItem[]): FindMenuItems {
  const commands = others.filter(({ id }) => COMMANDS.test(id))
  const known = new Set(commands.flatMap(({ id, label }) => [id, wordsOf(label)]))
  const { value: row } = menuOfRow
  const ofRow: OfferedMenu[] = row ? [{ ...row, id: 'row', isInHand: true, isChosen: true }] : []
  /** Grouped by label, as most menus have the same entries. */
  const entries = new Map<string, { entry: DropdownMenuItem; menu: OfferedMenu }[]>()
  for (const menu of [...ofRow, ...listOfferedMenus()])
    for (const entry of menu.items.flat()) {
      const name = [entry.label, ...(entry.color === 'error' ? ENDS_IT : [])].join(' ')
      const alike = entries.get(name)
      if (alike) alike.push({ entry, menu })
      else entries.set(name, [{ entry, menu }])
    }
  const make = (name: string) =>
    entries.get(name)!.flatMap(({ entry, menu }) => {
      const item = toItem(entry, `menu:${menu.id}:${entry.label}`)
      const isKnown = item && (known.has(wordsOf(item.label)) || known.has(`system:command:${entry.command}`))
      return item && !isKnown ? [nameItem(item, entry.color === 'error', menu)] : []
    })
  const made = new Map<string, CommandPaletteItem[]>()
  return query =>
    [...entries.keys()]
      .filter(name => holdsWordOf(query, name))
      .map(name => {
        if (!made.has(name)) made.set(name, make(name))
        return made.get(name)!
      })
}
