/** Class for hidden elements that stay in the page to keep their state. They aren't rendered and can't be clicked. */
export const hiddenContentClass = 'invisible [content-visibility:hidden]'
