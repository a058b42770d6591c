import { reactive } from 'vue'

const states = reactive(new Map<string, boolean>())
const keyOf = (sessionKey: string, section: string) => `${sessionKey}:activity:${section}`

/** The sections of a thread's side list that the person has opened or closed. Lost on reload. */
export const sideListSectionState = {
  get: (sessionKey: string, section: string): boolean | undefined => states.get(keyOf(sessionKey, section)),
  set: (sessionKey: string, section: string, open: boolean): void =>
    void states.set(keyOf(sessionKey, section), open),
}
