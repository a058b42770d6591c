/** For what keeps its state while it isn't shown: it costs no drawing, and no pointer finds it. */
export const hiddenContentClass = 'invisible [content-visibility:hidden]'
