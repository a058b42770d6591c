/*
 * Opens the context menu for two rows in turn and checks that each "Delete" entry acts on the row
 * it was offered for.
 */
import { expect, test } from 'vitest'
import { createApp, defineComponent, h } from 'vue'
import type { ExplorerFlatRow } from '@/model/explorer/flat-rows.ts'
import { useRowMenu, useTreeMenu } from './useTreeMenu.ts'

test('menus with equal entries act on their own row', () => {
  const deleted: string[] = []
  let menu: ReturnType<typeof useTreeMenu>
  let offer: ReturnType<typeof useRowMenu>
  // `useRowMenu` must be called in a child, as it injects what `useTreeMenu` provides in the
  // parent.
  const Row = defineComponent(() => {
    offer = useRowMenu()
    return () => null
  })
  const Tree = defineComponent(() => {
    menu = useTreeMenu(
      () => [],
      () => ({ expandedIds: new Set(), setExpanded: () => {} }) as never,
    )
    return () => h(Row)
  })
  const app = createApp(Tree)
  app.mount(document.createElement('div'))
  for (const name of ['one', 'two']) {
    const row = { id: name, item: { id: name, label: name, children: [] } } as unknown as ExplorerFlatRow
    // The two "Delete" entries differ only in `onSelect`, which `JSON.stringify` omits. The offer
    // must come before `handleContextMenu`, which takes and clears it.
    offer!(row, () => [[{ label: 'Delete', onSelect: () => void deleted.push(name) }]])
    menu!.handleContextMenu(new Event('contextmenu'))
    const [title, remove] = menu!.items.value[0]!
    expect(title!.label).toBe(name)
    remove!.onSelect!(new Event('select'))
  }
  expect(deleted).toEqual(['one', 'two'])
  app.unmount()
})
