import { reactive } from 'vue'

/** The window's buttons, if the page draws them. */
export const windowCorner = reactive({
  /** Whether the page draws the buttons, so that they can make room. Those of the system stay in place. */
  isOurs: false,
  /** The buttons are hidden until the pointer is near, as there are only panes below them. */
  isHidden: false,
  /** Width to leave free for the buttons in each upper corner, in pixels. */
  room: { left: 0, right: 0 },
})
