import { createContext, useContext } from 'react'
import type { ImageUploadQueue, UploadEntry } from '../../images/upload-queue.ts'

/** The picture actions for the board's cards and menus. The object never changes. */
export interface PictureActions {
  /** Opens the system's file chooser. */
  addImage(): void
  /** `id` is that of a cloud picture or of a picture file. */
  openPreview(id: string): void
  closePreview(): void
  saveImage(id: string): void
  binImage(id: string): void
  queue: ImageUploadQueue
}

export const PictureActionsContext = createContext<PictureActions | null>(null)

export const usePictureActions = (): PictureActions => useContext(PictureActionsContext)!

export const UploadsContext = createContext<readonly UploadEntry[]>([])

export const useUploads = (): readonly UploadEntry[] => useContext(UploadsContext)

const UPLOAD = 'upload:'

export const uploadCardKey = ({ key }: UploadEntry): string => UPLOAD + key

export const isUploadCard = (cardKey: string): boolean => cardKey.startsWith(UPLOAD)
