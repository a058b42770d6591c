/*
 * Takes label and icon of each page from the explorer tree of the same value, or those of the
 * settings if there is none.
 */
import { EXPLORER_TREES } from '@/model/explorer/explorer-trees.ts'
import { MOBILE_MORE_PAGES, type MobileMorePage } from '@/model/mobile/navigation.ts'

export const MORE_PAGES = Object.fromEntries(
  MOBILE_MORE_PAGES.map(page => {
    const { icon = 'lucide:settings', label = 'Settings' } =
      EXPLORER_TREES.find(({ value }) => value === page) ?? {}
    // "lucide:settings" becomes "i-lucide-settings".
    return [page, { label, icon: `i-${icon.replace(':', '-')}` }]
  }),
) as Readonly<Record<MobileMorePage, { label: string; icon: string }>>
