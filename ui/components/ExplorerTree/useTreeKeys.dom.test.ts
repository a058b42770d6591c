/*
 * Mounts a small list with real DOM focus and checks where `useTreeKeys` puts the focus when rows
 * are scrolled away, added or removed. `openTree` wires the handlers to the root element, and the
 * tests change `ids` or `first` or press keys, then poll for the focused row.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { computed, defineComponent, h, nextTick, ref, watch } from 'vue'
import { flattenExplorerTree } from '@/model/explorer/flat-rows.ts'
import { useTreeKeys } from './useTreeKeys.ts'

/** A list that renders only three rows. */
function openTree(start: readonly string[]) {
  const ids = ref(start)
  const first = ref(0)
  const rows = computed(() =>
    flattenExplorerTree(
      ids.value.map(id => ({ id, kind: 'row', label: id })),
      new Set(),
    ),
  )
  const Tree = defineComponent(() => {
    const root = ref<HTMLElement | null>(null)
    const keys = useTreeKeys({
      root: () => root.value,
      rows: () => rows.value,
      // Scrolls only if the row is outside the three rendered ones, and leaves one row above it:
      // index 5 sets `first` to 4.
      reveal: index => {
        if (index < first.value || index > first.value + 2) first.value = Math.max(0, index - 1)
      },
      // Pressing a row switches between a long list of six rows and a short one of two.
      activate: () => (ids.value = ids.value.length > 4 ? ['a', 'more'] : ['a', 'b', 'c', 'd', 'e', 'more']),
      setExpanded: () => {},
      pageSize: () => 10,
    })
    const shown = computed(() => rows.value.slice(first.value, first.value + 3))
    // Runs after the DOM update, when the elements of the new rows exist.
    watch(shown, keys.restoreFocus, { flush: 'post' })
    return () =>
      h(
        'div',
        {
          ref: root,
          tabindex: -1,
          onKeydown: keys.handleKey,
          onFocusin: keys.handleFocusin,
          onFocusout: keys.handleFocusout,
        },
        shown.value.map(({ id }) => h('p', { key: id, tabindex: -1, 'data-explorer-item-id': id })),
      )
  })
  const view = mount(Tree, { attachTo: document.body })
  const holder = () => (document.activeElement as HTMLElement).dataset.explorerItemId ?? 'nobody'
  const press = (key: string) =>
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
  view.find<HTMLElement>('p').element.focus()
  return { ids, first, root: view.element, holder, press }
}

test('the focus moves to rows that are rendered later, and stays in place when the list grows or shrinks', async () => {
  const { holder, press } = openTree(['a', 'b', 'more'])
  press('End')
  await expect.poll(holder).toBe('more')
  // "more" moves from index 2 to 5, so the focus goes to the row now at index 2, which is "c".
  press('Enter')
  await expect.poll(holder).toBe('c')
  press('End')
  await expect.poll(holder).toBe('more')
  // Here "more" moves up from index 5 to 1, and the focus follows it.
  press('Enter')
  await expect.poll(holder).toBe('more')
  press('a')
  await expect.poll(holder).toBe('a')
})

test('the list has the focus while the focused row is scrolled out of view', async () => {
  const { first, root, holder, press } = openTree(['a', 'b', 'c', 'd', 'e', 'f'])
  press('ArrowDown')
  await expect.poll(holder).toBe('b')
  // Now "d" to "f" are rendered, so the element of "b" is gone and the root holds the focus for
  // it.
  first.value = 3
  await expect.poll(() => document.activeElement).toBe(root)
  first.value = 0
  await expect.poll(holder).toBe('b')
  first.value = 3
  await expect.poll(() => document.activeElement).toBe(root)
  // The key continues from the remembered row "b", not from the first visible one.
  press('ArrowDown')
  await expect.poll(holder).toBe('c')
})

test('a changed list does not take the focus back', async () => {
  const { ids } = openTree(['a', 'b'])
  ;(document.activeElement as HTMLElement).blur()
  const field = document.body.appendChild(document.createElement('input'))
  field.focus()
  // Removing the focused field leaves the focus on the body, although the person had already left
  // the list.
  field.remove()
  ids.value = ['b', 'c']
  await nextTick()
  expect(document.activeElement).toBe(document.body)
})
