import { type OfferedMenu, offerMenus } from '@/commands/palette/offered-menus.ts'
import { isWorkspaceCovered } from '@/commands/shortcuts/shortcut-target.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'

export function offerPaneMenu(
  find: () => (Omit<OfferedMenu, 'isInHand'> & { isInHand?: boolean }) | null,
): void {
  const store = useVelmora()
  const scope = usePaneScope()
  offerMenus(() => {
    // Offer no menu while the inbox or a page such as the settings covers the pane.
    const isCovered = scope?.host.kind === 'workspace' && isWorkspaceCovered(store)
    const menu = scope?.active && !isCovered ? find() : null
    return menu ? [{ isInHand: true, ...menu }] : []
  })
}
