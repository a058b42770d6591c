import { type OfferedMenu, offerMenus } from '@/commands/palette/offered-menus.ts'
import { isWorkspaceCovered } from '@/commands/shortcuts/shortcut-target.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { usePaneScope } from './pane-scope.ts'

/** Lets the palette offer a menu of the pane around, or of something in it, while the person works there. */
export function offerPaneMenu(
  find: () => (Omit<OfferedMenu, 'isInHand'> & { isInHand?: boolean }) | null,
): void {
  const store = useVelmora()
  const scope = usePaneScope()
  offerMenus(() => {
    // Behind the inbox or a glance nobody sees it.
    const isCovered = scope?.host.kind === 'workspace' && isWorkspaceCovered(store)
    const menu = scope?.active && !isCovered ? find() : null
    return menu ? [{ isInHand: true, ...menu }] : []
  })
}
