/*
 * Loads the emoji list once, enriched with short codes and keywords, and searches it. `readEmoji`
 * joins the three sources into entries, which `rank` then grades against a query, and
 * `searchEmoji` orders by grade and usage. Callers await `loadEmoji` and pass its list to the
 * search, which itself is synchronous.
 */
import { shortCodesOf } from './emoji-short-codes.ts'

export interface Emoji {
  emoji: string
  /** The first of `names`. */
  name: string
  names: readonly string[]
  tags: readonly string[]
  description: string
  category: string
}
export const quickReactions = ['👍', '👎', '❤️', '😄', '🎉', '👀', '🙏'] as const

export const emojiCategories = [
  { name: 'Smileys & Emotion', label: 'Smileys', icon: 'i-lucide-smile' },
  { name: 'People & Body', label: 'People', icon: 'i-lucide-hand' },
  { name: 'Animals & Nature', label: 'Animals', icon: 'i-lucide-cat' },
  { name: 'Food & Drink', label: 'Food', icon: 'i-lucide-utensils' },
  { name: 'Travel & Places', label: 'Travel', icon: 'i-lucide-car' },
  { name: 'Activities', label: 'Activities', icon: 'i-lucide-trophy' },
  { name: 'Objects', label: 'Objects', icon: 'i-lucide-lightbulb' },
  { name: 'Symbols', label: 'Symbols', icon: 'i-lucide-shapes' },
  { name: 'Flags', label: 'Flags', icon: 'i-lucide-flag' },
] as const

let all: Promise<readonly Emoji[]> | undefined
/** All emojis in Unicode order. The list is large, so it is loaded on demand. */
export function loadEmoji(): Promise<readonly Emoji[]> {
  // The promise is stored, not its result, so calls made during loading share one load.
  return (all ??= readEmoji())
}
async function readEmoji(): Promise<readonly Emoji[]> {
  const [{ default: groups }, { emojiKeywords }] = await Promise.all([
    import('unicode-emoji-json/data-by-group.json'),
    import('./emoji-keywords.ts'),
  ])
  return groups.flatMap(({ emojis, name: category }) =>
    emojis.map(({ emoji, name, slug }) => {
      // Short codes come before the slug, and the set drops a slug that equals one of them. The
      // slug also ensures that `names[0]` exists.
      const names = [...new Set([...shortCodesOf(emoji), slug])]
      const tags = [...(emojiKeywords.get(emoji) ?? []), ...name.toLowerCase().split(/[\s:,]+/)]
      return { emoji, name: names[0]!, names, tags, description: name, category }
    }),
  )
}

/** Rank of a match, 0 being the best; null without a match. */
function rank({ description, names, tags }: Emoji, query: string): number | null {
  // An empty query puts all entries at rank 0, so the most used lead.
  if (!query || names.includes(query)) return 0
  if (names.some(name => name.startsWith(query))) return 1
  // Finds later words of a name, such as `eyes` in `heart_eyes`.
  if (names.some(name => name.includes(`_${query}`))) return 2
  if (tags.some(tag => tag.startsWith(query))) return 3
  return description.toLowerCase().includes(query) || names.some(name => name.includes(query)) ? 4 : null
}

/** The best matches come first, and of equal ones the most used. */
export function searchEmoji(
  emoji: readonly Emoji[],
  text: string,
  usage: ReadonlyMap<string, number>,
  limit = 40,
): Emoji[] {
  const query = text.trim().toLowerCase().replace(/^:/, '')
  const uses = (found: Emoji) => usage.get(found.emoji) ?? 0
  return emoji
    .flatMap(entry => {
      // Compared with null below, since the best rank, 0, is falsy.
      const place = rank(entry, query)
      return place === null ? [] : [{ entry, place }]
    })
    .toSorted((a, b) => a.place - b.place || uses(b.entry) - uses(a.entry))
    .slice(0, limit)
    .map(({ entry }) => entry)
}
