import {
  buildVelmoraCommandPaletteGroups,
  flattenVelmoraCommandPaletteItems,
  whenDone,
} from '../palette/palette-groups.ts'
import type { CommandPaletteGroup, CommandPaletteItem } from '../palette/palette-item.ts'
import { getPaletteProjectId } from '../active-project.ts'
import { searchPaletteItems } from '../palette/search-ranking.ts'
import { textOf } from '@/model/ai/tool-values.ts'
import { confirmationDetails, withTechnicalInput } from '@/model/assistant/client-tool.ts'
import { doByItself } from '@/platform/hand.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import type { ToolAction } from '@/store/assistant/client-tool-context.ts'
import { targetActiveTab, requireText } from './shared.ts'

const USUAL_LIMIT = 20
const MAX_LIMIT = 50

interface Entry {
  item: CommandPaletteItem
  group: CommandPaletteGroup
}
/** Lists everything that can be chosen in the command palette now, including nested items. */
function listEntries(runner: Velmora): Entry[] {
  return buildVelmoraCommandPaletteGroups(runner).flatMap(group =>
    flattenVelmoraCommandPaletteItems(group.items)
      .filter(({ disabled, onSelect }) => !disabled && onSelect)
      .map(item => ({ item, group })),
  )
}
function findEntry(runner: Velmora, id: string): Entry {
  const entry = listEntries(runner).find(({ item }) => item.id === id)
  if (entry) return entry
  throw new Error(`Unknown or disabled command palette item: ${id}. Call search_command_palette first.`)
}
const toRecord = ({ group, item }: Entry) => ({
  id: item.id,
  label: item.label || item.id,
  description: item.description ?? null,
  suffix: item.suffix ?? null,
  kind: item.kind,
  groupId: group.id,
  groupLabel: group.label || group.id,
  projectId: item.search?.projectId ?? null,
  kbds: item.kbds ?? [],
})

export const paletteTools = {
  search_command_palette: {
    handler(input, { runner }) {
      const query = textOf(input.query)
      const limit = Math.min(MAX_LIMIT, Math.max(1, Number(input.limit) || USUAL_LIMIT))
      const entries = new Map(listEntries(runner).map(entry => [entry.item.id, entry]))
      const items = [...entries.values()].map(({ item }) => item)
      const found = query
        ? searchPaletteItems(items, query, { limit, projectId: getPaletteProjectId(runner) }).map(
            ({ item }) => item,
          )
        : items.filter(({ kind }) => kind !== 'setting').slice(0, limit)
      return { query, results: found.map(({ id }) => toRecord(entries.get(id)!)) }
    },
  },
  activate_command_palette_item: {
    activityTargets: targetActiveTab,
    describeConfirmation(input, { runner }) {
      const { group, item } = findEntry(runner, requireText(input, 'item_id'))
      const label = item.label || item.id
      const { suffix } = item
      const confirmation = {
        title: 'Run command-palette action?',
        summary: `Run "${label}" from the command palette.`,
        details: confirmationDetails(
          { label: 'Action', value: label },
          { label: 'Group', value: group.label || group.id },
          // Names the project, as there may be an item with the same label for each.
          !!suffix && { label: 'Where', value: suffix },
          { label: 'Effect', value: 'The selected command-palette action will run.' },
        ),
        precondition: { label, suffix: suffix ?? null },
      }
      return withTechnicalInput(confirmation, input)
    },
    async handler(input, { confirmation, runner }) {
      const entry = findEntry(runner, requireText(input, 'item_id'))
      // The same id may now stand for another pane or branch than the one that the person has confirmed.
      const { label, suffix } = toRecord(entry)
      const agreed = confirmation?.precondition
      if (agreed?.label !== label || agreed?.suffix !== suffix)
        throw new Error('This action means something else by now. Call search_command_palette again.')
      // The person has confirmed the action already. It therefore asks no further questions, and works even if a dialog is open.
      const { toasts } = useToastQueue()
      const before = toasts.value
      await whenDone(
        entry.item,
        doByItself(() => entry.item.onSelect!()),
      )
      // The window tells the person what came of it, for example that there was no stash. The assistant would answer otherwise that
      // all is done.
      const told = toasts.value.filter(toast => !before.includes(toast))
      return {
        activated: toRecord(entry),
        told: told.map(({ description, title }) => [title, description].filter(Boolean).join(': ')),
      }
    },
  },
} satisfies Record<string, ToolAction>
