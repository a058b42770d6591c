import { join } from 'node:path'
import { applicationData } from '@system/places.ts'

/** Where this profile's records lie. The host names the folder; without it, the backend was started by hand. */
export const dataFolder = (): string => process.env.ORVO_DATA || join(applicationData(), 'Orvo', 'data')
