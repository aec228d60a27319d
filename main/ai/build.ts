import { nativeImage } from 'electron'
import { type BackgroundAiDeps, DesktopBackgroundAi } from './background-ai.ts'
import { DesktopCaptureClassification } from './capture-classification.ts'
import { DesktopNoteTasks, type NoteTasksDeps } from './note-tasks.ts'
import { DesktopResume, type ResumeDeps } from './resume.ts'

export type AiServices = ReturnType<typeof buildAi>

/** The four AI features of a profile. */
export function buildAi(deps: Omit<BackgroundAiDeps, 'measure'> & ResumeDeps & NoteTasksDeps) {
  const measure = (image: string) => nativeImage.createFromDataURL(image).getSize()
  return {
    backgroundAi: new DesktopBackgroundAi({ ...deps, measure }),
    resume: new DesktopResume(deps),
    captureClassification: new DesktopCaptureClassification(deps),
    noteTasks: new DesktopNoteTasks(deps),
  }
}
