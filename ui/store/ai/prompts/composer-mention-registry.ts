/*
 * Keeps the composers that can take a mention, each under its session key and pane id, so that
 * other code can find one and insert into it.
 */
import type { MentionTarget } from '@shared/ai/prompt-records.ts'
import { shallowReactive } from 'vue'

export interface ComposerMentions {
  insertMention: (target: MentionTarget, label: string) => boolean
}
const composers = shallowReactive(new Map<string, ComposerMentions>())
const keyOf = (sessionKey: string, paneId: string | null) => JSON.stringify([sessionKey, paneId])

export const composerMentionRegistry = {
  register(sessionKey: string, paneId: string | null, composer: ComposerMentions): () => void {
    const key = keyOf(sessionKey, paneId)
    composers.set(key, composer)
    return () => {
      // A newer composer may hold this key by now. A late cleanup of the former one must not
      // remove it.
      if (composers.get(key) === composer) composers.delete(key)
    }
  },
  get: (sessionKey: string, paneId: string | null): ComposerMentions | undefined =>
    composers.get(keyOf(sessionKey, paneId)),
}
