import { reactive } from 'vue'

/** The window's minimise, maximise and close buttons, if the page draws them. */
export const windowCorner = reactive({
  /** Whether the page draws the buttons. Only then can they make room for others: buttons drawn by the system stay in place. */
  isOurs: false,
  /** Whether the buttons are hidden until the pointer is near, because there are only panes below them. */
  isHidden: false,
  /** How much space the window's buttons need in the upper left and right corner, in pixels. */
  room: { left: 0, right: 0 },
})
