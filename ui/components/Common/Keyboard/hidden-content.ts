/** For hidden elements that keep their state: they are neither rendered nor reached by the pointer. */
export const hiddenContentClass = 'invisible [content-visibility:hidden]'
