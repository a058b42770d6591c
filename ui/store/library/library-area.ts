import type { StoreArea } from '../app/store-area.ts'
import { lateArea } from '../late-area.ts'

/** Content and extensions that the person keeps. */
export interface LibraryOperations {}

export function createLibraryArea(): StoreArea<LibraryOperations> {
  return { operations: {} }
}

export const useLibrary = lateArea(createLibraryArea)
