/*
 * Words the text of a thread marker, naming at most two authors: logins a, b and c give `a, b +1`
 * before the count.
 */
import { pluralizeCount } from '@shared/count-text.ts'
export function describeThreadMarker(authorLogins: readonly string[], commentCount: number): string {
  if (!commentCount) return 'Pending comment'
  const count = pluralizeCount(commentCount, 'comment')
  const rest = authorLogins.length - 2
  const authors = authorLogins.slice(0, 2).join(', ') + (rest > 0 ? ` +${rest}` : '')
  return authors ? `${authors} · ${count}` : count
}
