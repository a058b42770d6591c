import type { StoreArea } from '../app/store-area.ts'

/** Content and extensions that the person keeps. */
export interface LibraryOperations {}

export function createLibraryArea(): StoreArea<LibraryOperations> {
  return { operations: {} }
}
