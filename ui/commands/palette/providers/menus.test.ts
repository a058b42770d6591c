/*
 * Checks how context menu entries become palette rows, using two objects of the same kind whose
 * menus have equal entries. The menus are offered inside an effect scope, read together with rows
 * that already exist, and ranked as one list. The scope is stopped at the end to show that its
 * menus are then gone.
 */
import { effectScope } from 'vue'
import { expect, it } from 'vitest'
import { offerMenus } from '../offered-menus.ts'
import type { CommandPaletteItem } from '../palette-item.ts'
import { searchPaletteLists } from '../search-ranking.ts'
import { readMenus } from './menus.ts'

it('menu items are found by their action and not by the name of their object, and are listed once', () => {
  const done: string[] = []
  const entry = (label: string, more = {}) => ({ label, onSelect: () => done.push(label), ...more })
  const scope = effectScope()
  scope.run(() =>
    offerMenus(() =>
      ['fix', 'plums'].map(name => ({
        id: name,
        kind: 'worktree environment',
        name,
        isInHand: name === 'plums',
        items: [
          [
            entry('Delete environment…', { color: 'error' }),
            entry('Stash changes…'),
            entry('Review & merge'),
          ],
        ],
      })),
    ),
  )
  const named = (id: string, label: string, kind: 'git' | 'setting'): CommandPaletteItem => ({
    id,
    kind,
    label,
  })
  const others = [
    named('git:stash:shop', 'Stash changes…', 'git'),
    // The subject of a commit can be any text. It must not hide the menu item with the same label.
    named('git:commit-diff:shop:1', 'Review & merge', 'git'),
    named('setting:git', 'Worktrees to remove', 'setting'),
  ]
  const find = (query: string) =>
    searchPaletteLists([others, ...readMenus(others)(query)], query).map(({ item }) => item)
  const labels = (query: string) => find(query).map(({ label }) => label)

  // “remove” matches because red entries are also found by “delete” and “remove”, and “worktree”
  // comes from the object's kind. “plums” is offered second but comes first because it is in hand.
  expect(labels('remove worktree')).toEqual([
    'Delete environment: plums…',
    'Delete environment: fix…',
    'Worktrees to remove',
  ])
  expect(labels('merge')).toEqual(['Review & merge: plums', 'Review & merge: fix', 'Review & merge'])
  // The id `git:stash:shop` counts as a command, so its label suppresses both menu entries.
  expect(labels('stash')).toEqual(['Stash changes…'])
  expect(labels('plums')).toEqual([])
  find('delete fix')[0]!.onSelect!()
  expect(done).toEqual(['Delete environment…'])
  scope.stop()
  // Menus are read when `readMenus` is called, so this needs a new call rather than the earlier
  // results.
  expect(readMenus(others)('delete')).toEqual([])
})
