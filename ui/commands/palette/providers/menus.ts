import type { DropdownMenuItem } from '@nuxt/ui'
import { listOfferedMenus, type OfferedMenu } from '../offered-menus.ts'
import type { CommandPaletteItem } from '../palette-item.ts'
import { menuOfRow } from '../palette-store.ts'
import { holdsWordOf } from '../search-ranking.ts'

/** Recognises the ids of commands. Other items, such as branches and commits, have names that anybody can choose. */
const COMMANDS =
  /^(?:add-project-script:|ai:new|automation:new$|git:(?!branch:|commit-diff:|worktree:)|system:|task:(?:board|new):)/
/** If an item's label has one of these words, the item is only found if the person types that word. */
const SAID = /^(?:all|settings)$/
/** The end of a label that announces a dialog. */
const ELLIPSIS = /\s*(?:…|\.{3})$/
const wordsOf = (label: string) => label.replace(ELLIPSIS, '')
/** Words by which destructive items are found, too. Menus show these items in red. */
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

/** Adds a name to the item's label, such as that of the branch, because many things have the same menu. */
function nameItem(item: CommandPaletteItem, isEnd: boolean, menu: OfferedMenu): CommandPaletteItem {
  const { description, isChosen, isInHand, kind = '', name, projectId } = menu
  const words = wordsOf(item.label)
  const own = words.toLowerCase().split(' ')
  const verbs = [own[0]!, ...(isEnd ? ENDS_IT : [])]
  const nouns = kind.split(' ')
  // "Review & merge" must also be found as "Review" and as "Merge".
  const names = new Set([words, ...words.split(' & ')])
  return {
    ...item,
    label: name ? `${words}: ${name}${words === item.label ? '' : '…'}` : item.label,
    description: item.description ?? description,
    search: {
      // `isInHand` already puts the item first, so its project doesn't matter.
      projectId: isInHand ? null : projectId,
      isInHand,
      isFromMenu: !isChosen,
      // Somebody who only types the name or type of a thing looks for the thing itself. Its menu items need one of these words.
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

/** Returns the menu items for the typed text. The menus are read once, and items are only created for matching entries. */
export type FindMenuItems = (query: string) => readonly (readonly CommandPaletteItem[])[]

/** Makes the context menus of everything visible searchable. Actions that `others` already contains are left out. */
export function readMenus(others: readonly CommandPaletteItem[]): FindMenuItems {
  const commands = others.filter(({ id }) => COMMANDS.test(id))
  const known = new Set(commands.flatMap(({ id, label }) => [id, wordsOf(label)]))
  const { value: row } = menuOfRow
  const ofRow: OfferedMenu[] = row ? [{ ...row, id: 'row', isInHand: true, isChosen: true }] : []
  /** Entries with the same label, as most menus have the same entries. Each label then has to be compared only once. */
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
