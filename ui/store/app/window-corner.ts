import { reactive } from 'vue'

/** The window's buttons, where the page draws them. */
export const windowCorner = reactive({
  /** They can make room; what the desktop draws stays where it is. */
  isOurs: false,
  /** Nothing but panes stands below them: they wait until the pointer comes. */
  isHidden: false,
  /** What a title bar in either upper corner leaves free for them, in pixels. */
  room: { left: 0, right: 0 },
})
