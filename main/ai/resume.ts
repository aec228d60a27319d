import { randomUUID } from 'node:crypto'
import type { SqliteTaskStateRepo } from '#main/task-states/task-state-repository.ts'
import { resumeCandidates, resumeInput } from '#shared/ai/resume-input.ts'
import { readResumeResult } from '#shared/ai/resume-result.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { ResumeAction, ResumeContext, ResumeOffer, ResumeResult } from '#shared/records/ai.ts'
import { type Held, type OfferDeps, Offers, whilePending } from './offers.ts'
import { requestUsage, requireSignedIn, signedInUser } from './request.ts'
import { resumeContext } from './resume-context.ts'

export interface ResumeDeps extends OfferDeps {
  deviceId: string
  states: Pick<SqliteTaskStateRepo, 'list'>
}

type Offer = Pick<ResumeOffer, 'id' | 'revision' | 'action' | 'taskId'> & { quote: string }

/** Shows a vesk's recent records and, once the user has agreed, has the server choose a task or summarise them. */
export class DesktopResume {
  private readonly deps: ResumeDeps
  /** One for each vesk. */
  private readonly offers: Offers<Offer>

  constructor(deps: ResumeDeps) {
    this.deps = deps
    this.offers = new Offers(deps)
  }

  context(workspaceId: string): Promise<ResumeContext> {
    const { db, deviceId, states, clock } = this.deps
    return resumeContext(db, deviceId, workspaceId, states, clock.now().getTime())
  }

  /** Shows what would be sent and what it would cost. Nothing leaves the device yet. */
  async prepare(workspaceId: string, action: ResumeAction): Promise<ResumeOffer> {
    if (action !== 'select' && action !== 'explain') throw refusal('checkTheResumeRequest')
    this.refuseWhileGenerating(workspaceId)
    const owner = this.owner()
    const usage = await requestUsage(this.deps, pathOf(action))
    const context = await this.context(workspaceId)
    const input = resumeInput(context)
    if (signedInUser(this.deps) !== owner) throw refusal('theAccountHasChanged')
    this.refuseWhileGenerating(workspaceId)
    if (input.evidence.length === 0) throw refusal('noRecordsOrMaterialsAreAvailableForResumeGuidance')
    if (action === 'select' && resumeCandidates(input).length === 0) {
      throw refusal('thereAreNoEligibleUnfinishedTasksYouCanStill')
    }

    this.offers.dropStale(owner)
    const previous = this.offers.get(workspaceId)
    if (this.offers.full) this.offers.dropOldest()
    const { revision } = context
    const taskId = action === 'explain' && previous?.revision === revision ? previous.taskId : null
    const offer = { id: randomUUID(), revision, action, taskId }
    this.offers.hold(workspaceId, owner, { ...offer, quote: usage.quote })
    return { ...offer, input, usage }
  }

  async generate(workspaceId: string, offerId: string): Promise<ResumeResult> {
    const owner = this.owner()
    const offer = this.offers.live(workspaceId, owner)
    if (!offer || offer.id !== offerId) throw refusal('reviewTheMaterialsAndCreditsAgain')
    this.refuseWhileGenerating(workspaceId)

    return whilePending(offer, async () => {
      const { id, quote, action } = offer
      const recheck = () => this.recheck(workspaceId, offer)
      const input = resumeInput(await recheck())
      const taskId = action === 'explain' ? offer.taskId : null
      const request = { id, quote, input, taskId }
      const answer = await this.offers.send(offer, pathOf(action), request, recheck)
      const result = readResumeResult(answer, action, input)
      if (result.action === 'select') offer.taskId = result.taskId
      return result
    })
  }

  /** Reads the records again. If they have changed or the offer may no longer be sent, it is dropped. */
  private async recheck(workspaceId: string, offer: Held<Offer>) {
    const context = await this.context(workspaceId)
    const same =
      signedInUser(this.deps) === offer.owner &&
      context.revision === offer.revision &&
      this.offers.live(workspaceId, offer.owner) === offer
    if (same) return context
    this.offers.drop(workspaceId)
    throw refusal('theSourcesChangedReviewTheMaterialsToSendAgain')
  }

  private owner(): string {
    return requireSignedIn(this.deps)
  }

  private refuseWhileGenerating(workspaceId: string): void {
    if (this.offers.get(workspaceId)?.pending) throw refusal('resumeGuidanceIsBeingGenerated')
  }
}

const pathOf = (action: ResumeAction) => `/ai/resume/${action}`
