import { expect, test } from 'vitest'
import type { Velmora } from '@/store/useVelmora.ts'
import { getPaletteProjectId } from './palette-store.ts'

/** Each pane is named after its project. */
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
  { inbox: true, item: 'docs', expected: 'docs' },
  { inbox: true, item: null, expected: null },
])('prefers what the person sees: $expected', ({ expected, inbox, item }) => {
  expect(getPaletteProjectId(storeWith(item, inbox))).toBe(expected)
})
