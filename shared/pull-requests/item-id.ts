/** Decimal ids are numbers while a number can hold them, so an id read back from the page is the same. */
export type ForgeItemId = number | string
