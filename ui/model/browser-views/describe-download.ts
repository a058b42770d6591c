/*
 * Turns the state of a download into one line of text.
 */
import type { PageDownload } from '@shared/browser-views.ts'
import { formatBytes } from '../app/texts/format-bytes.ts'

export function describeDownload({ received, state, total }: PageDownload): string {
  if (state === 'failed') return 'Not saved'
  // Without a received count, a finished download shows its total.
  const size = formatBytes(state === 'done' ? received || total : received)
  if (state === 'done') return ['Saved to your downloads', size].filter(Boolean).join(' · ')
  return total ? `${size || '0 B'} of ${formatBytes(total)}` : size || 'Starting…'
}
