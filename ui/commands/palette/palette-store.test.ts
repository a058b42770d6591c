import { expect, test } from 'vitest'
import type { Velmora } from '@/store/useVelmora.ts'
import { getPaletteProjectId, palette } from './palette-store.ts'

/** A store in which all panes and projects have the same name. */
const storeWith = (inboxPaneId: string | null, isOpen: boolean) =>
  ({
    state: { inboxPaneId, inboxPreview: null },
    inboxOpen: { value: isOpen },
    activePaneId: { value: 'shop' },
    activeSpace: { value: 'shop' },
    getPaneBinding: (paneId: string) => paneId || null,
    getProjectForBinding: (id: string | null) => id && { id },
  }) as unknown as Velmora

test.each([
  { inbox: false, item: 'docs', expected: 'shop' },
  { inbox: false, item: 'docs', row: 'notes', expected: 'notes' },
  { inbox: true, item: 'docs', row: 'notes', expected: 'docs' },
  { inbox: true, item: null, expected: null },
])('prefers what the person sees: $expected', ({ expected, inbox, item, row = null }) => {
  Object.assign(palette, { open: true, rowProjectId: row })
  expect(getPaletteProjectId(storeWith(item, inbox))).toBe(expected)
})
