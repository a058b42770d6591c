/** Decimal ids are numbers unless they are too large to be exact, so that an id read back from the page is equal. */
export type ForgeItemId = number | string
