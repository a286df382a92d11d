import type { Position, Travel, WorkOffset } from '@zorlen/runtime/machines/gcode';
import type { GrblAxes, GrblOverrides, GrblStatus } from '../protocol/lines.ts';
import { grblTravel, isHomingOn } from '../state/settings.ts';
import { alarmOf, isTrusted, type GrblState, type Probe } from '../state/state.ts';

/** What is known of a controller and its machine, by the names that the driver uses. */
export abstract class GrblReadings {
  abstract readonly state: GrblState;

  get isConnected(): boolean {
    return this.state.condition.type !== 'disconnected';
  }

  /** The code of the alarm that was raised last, until it is cleared. */
  get alarm(): number | undefined {
    return alarmOf(this.state.condition)?.code;
  }

  /** The controller said that it wants to be homed or unlocked. */
  get isHomingRequired(): boolean {
    return alarmOf(this.state.condition)?.asksFor === 'unlocking';
  }

  get isHomingEnabled(): boolean {
    return isHomingOn(this.state.settings);
  }

  /** The machine knows where it is. */
  get isTrusted(): boolean {
    return isTrusted(this.state);
  }

  get travel(): Travel | undefined {
    return grblTravel(this.state.settings, this.state.home);
  }

  get status(): GrblStatus | undefined {
    return this.state.status;
  }

  get reportSequence(): number {
    return this.state.reportSequence;
  }

  get reportedAt(): string | undefined {
    return this.state.reportedAt;
  }

  get firmware(): string {
    return this.state.firmware;
  }

  get settings(): ReadonlyMap<number, number> {
    return this.state.settings;
  }

  get overrides(): GrblOverrides {
    return this.state.overrides;
  }

  get accessories(): string {
    return this.state.accessories;
  }

  get parserWords(): readonly string[] {
    return this.state.parserWords;
  }

  get lastProbe(): Probe | undefined {
    return this.state.lastProbe;
  }

  get machine(): Position | undefined {
    return this.state.machine;
  }

  get workOrigin(): Position {
    return this.state.workOrigin;
  }

  get workOffset(): WorkOffset {
    return this.state.workOffset;
  }

  /** From which people worked last: the end of a program and a reset choose the first one again. */
  get usedOffset(): WorkOffset {
    const { workOffset, chosenOffset } = this.state;
    return workOffset === 'G54' ? chosenOffset : workOffset;
  }

  get offsets(): ReadonlyMap<string, GrblAxes> {
    return this.state.offsets;
  }

  /** Where the Z zero of the active work coordinate system was found, in machine coordinates. */
  get zeroPlace(): Position | undefined {
    return this.state.zeroPlaces.get(this.state.workOffset);
  }

  get offsetRevision(): number {
    return this.state.offsetRevision;
  }

  get tool(): number | undefined {
    return this.state.tool;
  }

  get isRouterTimed(): boolean {
    return this.state.isRouterTimed;
  }
}
