import type { CloseDecision } from '../../common/desktop-bridge';

const CLOSE_DECISION_TIMEOUT_MS = 5000;

interface CloseGuardDeps<Timer> {
  /** Keeps the window open at the close that is being handled. */
  preventDefault(): void;
  sendCloseRequested(): void;
  closeWindow(): void;
  setTimer(callback: () => void, milliseconds: number): Timer;
  clearTimer(timer: Timer): void;
}

/**
 * Closing the window ends the work that the page is running, so each close is held until the page agrees. A
 * page that says nothing for five seconds cannot hold it.
 */
export class CloseGuard<Timer = NodeJS.Timeout> {
  private closeApproved = false;
  private closePending = false;
  private decisionResolved = false;
  private timer: Timer | undefined;

  constructor(
    private readonly deps: CloseGuardDeps<Timer>,
    private readonly timeout = CLOSE_DECISION_TIMEOUT_MS,
  ) {}

  handleClose(): void {
    if (this.closeApproved) return;
    this.deps.preventDefault();
    if (this.closePending) return;
    this.closePending = true;
    this.decisionResolved = false;
    this.ask();
  }

  /** "defer" takes the time limit away; the answer itself is still to come. */
  handleDecision(decision: CloseDecision): void {
    if (this.decisionResolved) return;
    this.clearPendingTimer();
    if (decision === 'defer') return;
    this.decisionResolved = true;
    if (decision === 'quit') this.approveAndClose();
    else this.closePending = false;
  }

  /** A reloaded page does not know that the one before it still owed an answer. */
  handlePageReplaced(): void {
    if (!this.closePending || this.decisionResolved) return;
    this.clearPendingTimer();
    this.ask();
  }

  onTimeout(): void {
    if (this.decisionResolved) return;
    this.decisionResolved = true;
    this.timer = undefined;
    this.approveAndClose();
  }

  approveAndClose(): void {
    this.closeApproved = true;
    this.deps.closeWindow();
  }

  clearPendingTimer(): void {
    if (this.timer !== undefined) this.deps.clearTimer(this.timer);
    this.timer = undefined;
  }

  getState() {
    const { closeApproved, closePending, decisionResolved } = this;
    return { closeApproved, closePending, decisionResolved };
  }

  private ask(): void {
    this.deps.sendCloseRequested();
    this.timer = this.deps.setTimer(() => this.onTimeout(), this.timeout);
  }
}
