/*
 * Checks that the copied text stays right while the selected rows leave the rendered window and
 * while the text of the diff changes. A small component renders the rows drawn by
 * `useDiffSelection`, with the attributes it looks up, and a window of 30 rows begins at
 * `firstIndex`. The steps depend on their order, since each one continues with the selection left
 * by the previous one.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { computed, defineComponent, h, nextTick, ref, shallowRef, useTemplateRef } from 'vue'
import { diffLinesOf } from '@/model/git/compare-texts.ts'
import { DiffRowList } from '@/model/git/diff/diff-row-list.ts'
import { buildFileSection } from '@/model/git/diff/diff-rows.ts'
import type { DiffSection } from '@/model/git/diff/diff-section.ts'
import { useDiffSelection } from './useDiffSelection.ts'

test('a selection keeps its lines when they are scrolled away, and when an agent changes others', async () => {
  const lines = Array.from({ length: 400 }, (_, i) => `line ${i}`)
  const makeFile = (newText: string) => ({
    path: 'a.ts',
    previousPath: null,
    kind: 'untracked' as const,
    additions: 400,
    deletions: 0,
    binary: false,
    oldText: null,
    newText,
  })
  const makeSection = (text: readonly string[], before: DiffSection | null) => {
    const file = makeFile(text.join('\n'))
    return buildFileSection({
      entry: { key: ':a.ts', file },
      state: { status: 'ready', file, revision: 0 },
      viewMode: 'unified',
      collapsed: false,
      forcedLarge: false,
      shownDeleted: false,
      before: before?.body,
      threads: undefined,
      fileCount: 1,
      linesOf: diffLinesOf,
    })
  }
  const section = shallowRef(makeSection(lines, null))
  const rows = computed(() => new DiffRowList([section.value]))
  const firstIndex = ref(0)
  let selection!: ReturnType<typeof useDiffSelection>
  const Diff = defineComponent(() => {
    const list = useTemplateRef<HTMLElement>('list')
    selection = useDiffSelection({
      list,
      viewer: { rows } as never,
      anchor: {
        firstIndex,
        visibleRows: computed(() => rows.value.slice(firstIndex.value, firstIndex.value + 30)),
        visibleTop: computed(() => rows.value.offsets[firstIndex.value]),
      } as never,
      column: ref(),
      loadAll() {},
    })
    // Renders `drawn` rather than the visible rows, so that the ends of the selection stay in the
    // page. The stable keys let Vue keep their nodes when the window moves.
    return () =>
      h(
        'div',
        { ref: 'list' },
        selection.drawn.value.map(({ row }) =>
          h('p', { key: row.rowId, 'data-row-id': row.rowId }, [
            h('code', { 'data-diff-code': '' }, row.kind === 'unified' ? row.line.text : ''),
          ]),
        ),
      )
  })
  // Attached to the document, because `getSelection` ignores nodes outside of it.
  const diff = mount(Diff, { attachTo: document.body })
  const textOf = (text: string) =>
    diff.findAll('code').find(code => code.text() === text)!.element.firstChild!
  const select = async (from: Node, start: number, to: Node, end: number) => {
    getSelection()!.setBaseAndExtent(from, start, to, end)
    document.dispatchEvent(new Event('selectionchange'))
    await nextTick()
  }
  // Returns undefined if `copy` leaves the work to the browser, as it does when the whole
  // selection is drawn.
  const copied = () => {
    const setData = vi.fn<(type: string, text: string) => void>()
    selection.copy({ preventDefault() {}, clipboardData: { setData } } as never)
    return setData.mock.calls[0]?.[1]
  }

  const begin = textOf('line 5')
  await select(begin, 2, textOf('line 7'), 4)
  firstIndex.value = 200
  await nextTick()
  expect(begin.isConnected).toBe(true)
  // The visible rows keep their position, although the row with the selection's beginning is kept above them.
  expect(selection.top.value).toBe(rows.value.offsets[200]! - 2 * 20)
  await select(begin, 2, textOf('line 210'), 4)
  expect(copied()).toBe(['ne 5', ...lines.slice(6, 210), 'line'].join('\n'))

  // The inserted line moves the selected rows down by one, so the ends must follow their lines
  // instead of keeping their indexes.
  section.value = makeSection(['new', ...lines], section.value)
  await nextTick()
  expect(copied()).toBe(['ne 5', ...lines.slice(6, 210), 'line'].join('\n'))
  section.value = makeSection(['new', ...lines.filter(line => line !== 'line 5')], section.value)
  await nextTick()
  await nextTick()
  expect(copied()).toBe([...lines.slice(6, 210), 'line'].join('\n'))
  section.value = makeSection(lines, section.value)

  await selection.selectAll()
  document.dispatchEvent(new Event('selectionchange'))
  await nextTick()
  // The selection also covers the header and the gap at the end, but these rows add no text.
  expect(copied()).toBe(lines.join('\n'))
  diff.unmount()
})
