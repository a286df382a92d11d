/*
 * An error thrown while the children render is caught here, and its reason takes their place until
 * a button clears it.
 */
import { Component, type RenderableProps } from 'preact';
import { reasonOf } from '../reason-of.ts';

interface BoundaryState {
  readonly problem?: string | undefined;
}

/** Says in a tab what has failed there. The other tabs go on. */
export class TabBoundary extends Component<RenderableProps<object>, BoundaryState> {
  override state: BoundaryState = {};

  override componentDidCatch(error: unknown): void {
    // A caught error no longer reaches the global error handlers by itself.
    reportError(error);
    this.setState({ problem: reasonOf(error) });
  }

  override render({ children }: RenderableProps<object>, { problem }: BoundaryState) {
    // An empty reason still counts as a failure.
    if (problem === undefined) return children;
    return (
      <div class="failed-tab" role="alert">
        <p class="problem">This tab can’t be shown: {problem}</p>
        <button type="button" onClick={() => this.setState({ problem: undefined })}>
          Show it again
        </button>
      </div>
    );
  }
}
