import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import { getCurrentScope, onScopeDispose } from 'vue'
import type { MaybePromise } from '@/model/app/then-or-now.ts'
import { askConfirmation } from './confirmation.ts'

/** Loaded with the first question, as the first window doesn't need it. */
const loadPages = () => import('../browser-views/pages-at-risk.ts')

/** Returns the name of a place with unsaved text, such as "Artifact data". Null if there is none. */
type Place = () => string | null
const places = new Set<Place>()

/** Registers a place with unsaved text until the surrounding component is removed. */
export function noteWordsAtRisk(place: Place): void {
  places.add(place)
  if (getCurrentScope()) onScopeDispose(() => places.delete(place))
}
/** Lists the texts that would be lost if the page ended now. */
export const listWordsAtRisk = (): string[] =>
  [...new Set([...places].flatMap(place => place() ?? []))].map(title => `Unsaved words in “${title}”`)

const SHOWN = 6
export function describeWhatEnds(names: readonly string[]): string {
  const rest = names.length - SHOWN
  const shown = rest > 1 ? names.slice(0, SHOWN) : names
  return [
    'This would end:',
    ...shown.map(name => `• ${name}`),
    ...(rest > 1 ? [`and ${rest} more`] : []),
  ].join('\n')
}

/** Asks before panes are closed, if that would end web pages with unsaved changes. Panes without web pages may close at once. */
export function mayClosePanes(panes: readonly LayoutLeaf[]): MaybePromise<boolean> {
  const pages = panes.flatMap(({ binding }) => (binding?.kind === 'browser' ? binding.browserId : []))
  return !pages.length || mayClosePages(pages)
}
async function mayClosePages(pages: readonly string[]): Promise<boolean> {
  const { listPagesAtRisk, outlivesPane } = await loadPages()
  const words = await listPagesAtRisk(new Set(pages.filter(id => !outlivesPane(id))))
  if (!words.length) return true
  const answer = await askConfirmation({
    title: pages.length > 1 ? 'Close the panes?' : 'Close the pane?',
    description: describeWhatEnds(words),
    confirmLabel: 'Close',
    confirmColor: 'error',
  })
  return answer === true
}

/**
 * Asks before the page reloads, if text would be lost with it, also in web pages, which are opened anew. What runs in the backend
 * goes on.
 */
export async function mayReload(): Promise<boolean> {
  const { listPagesAtRisk } = await loadPages()
  const words = [...listWordsAtRisk(), ...(await listPagesAtRisk())]
  if (!words.length) return true
  const answer = await askConfirmation({
    title: 'Reload the window?',
    description: describeWhatEnds(words),
    confirmLabel: 'Reload',
    confirmColor: 'error',
  })
  return answer === true
}
