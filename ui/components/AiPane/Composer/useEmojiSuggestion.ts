import { shallowRef, watch } from 'vue'
import { type Emoji, loadEmoji, searchEmoji } from '@/model/app/emoji/emoji.ts'
import { emojiUsage, recordEmojiUse } from '../Context/emoji-usage.ts'
import { createSuggestionExtension } from './suggestion-menu.ts'

const MAX_SHOWN = 8
const isEmojiQuery = (query: string): boolean => /^[\w+-]+$/.test(query)

export function isInCodeContext(textBefore: string): boolean {
  const fences = textBefore.match(/^```[^`\n]*$/gm) ?? []
  const line = textBefore.slice(textBefore.lastIndexOf('\n') + 1)
  return fences.length % 2 === 1 || line.split('`').length % 2 === 0
}

export function useEmojiSuggestion(): ReturnType<typeof createSuggestionExtension> {
  const all = shallowRef<readonly Emoji[]>([])
  const suggestions = createSuggestionExtension({
    name: 'aiPaneEmojiSuggestion',
    char: ':',
    label: 'Emoji',
    isSmall: true,
    isOffered: textBefore => !isInCodeContext(textBefore),
    rows: query =>
      isEmojiQuery(query)
        ? searchEmoji(all.value, query, emojiUsage.value, MAX_SHOWN).map(({ emoji, name }) => ({
            key: emoji,
            emoji,
            label: `:${name}:`,
            isMuted: true,
            pick(editor, range) {
              editor.chain().focus().insertContentAt(range, { type: 'text', text: emoji }).run()
              recordEmojiUse(emoji)
            },
          }))
        : [],
  })
  watch(
    () => suggestions.query.value !== null,
    async isOpen => {
      if (isOpen && !all.value.length) all.value = await loadEmoji().catch(() => [])
    },
  )
  return suggestions
}
