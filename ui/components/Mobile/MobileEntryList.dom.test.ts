/*
 * Mounts the list once and takes it through a series of changed entries, a click on its button and
 * being hidden. Each step starts from the rows that the previous one left, so their order matters.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { h } from 'vue'
import type { MobileEntry } from '@/model/mobile/kept-entries.ts'
import MobileEntryList from './MobileEntryList.vue'

/** Writes entries as "section: rows". */
const read = (text: string): MobileEntry[] =>
  text.split(' | ').flatMap(group => {
    // "needsYou: ab" becomes a caption with count 2, followed by the rows "a" and "b".
    const [section, rows = ''] = group.split(': ')
    const caption = { id: section!, kind: 'caption', count: rows.length }
    return [caption, ...[...rows].map(id => ({ id, kind: 'row', section }))]
  })

test('on a phone, rows stay where they are while the list is shown, and new ones wait behind a button', async () => {
  const props = { label: 'Agents', heightOf: () => 10, empty: 'None', choice: '', shown: true }
  const page = mount(MobileEntryList, {
    props: { ...props, entries: [] as MobileEntry[] },
    slots: {
      // A caption shows its count, even 0, and a row shows its section and id.
      default: ({ entry }: { entry: MobileEntry }) => h('i', entry.count ?? `${entry.section} ${entry.id}`),
    },
  })
  const listed = () => page.findAll('i').map(row => row.text())
  await page.setProps({ entries: read('needsYou: ab | running: cd') })
  expect(listed()).toEqual(['2', 'needsYou a', 'needsYou b', '2', 'running c', 'running d'])

  // Both questions are answered, "d" asks something, and "n" is new.
  await page.setProps({ entries: read('needsYou: d | running: nabc') })
  // The counts already follow the new entries, but the rows don't: "d" stays under "running", and
  // "n" isn't listed.
  expect(listed()).toEqual(['1', 'needsYou a', 'needsYou b', '4', 'running c', 'running d'])
  await page.setProps({ entries: read('running: nabcd') })
  // The section is gone from the entries, yet its caption remains with 0 as long as its rows do.
  expect(listed().slice(0, 2)).toEqual(['0', 'needsYou a'])
  // Only "n" counts as new, since "d" has been listed all along.
  expect(page.get('button').text()).toBe('1 new')

  await page.get('button').trigger('click')
  expect(listed()).toEqual(['5', ...[...'nabcd'].map(id => `running ${id}`)])
  await page.setProps({ entries: read('needsYou: d | running: abc') })
  await page.setProps({ shown: false })
  // Hiding the list applies the waiting order without a click.
  expect(listed()[1]).toBe('needsYou d')
  page.unmount()
})
