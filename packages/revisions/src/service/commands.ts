import type { RevisionRequest } from '../channel/requests.ts';
import type { ProjectEvent } from '../workflows/project-state.ts';

/** What the project machine is told when a page asks for something. Nothing where the request only reads. */
export function commandOf(request: RevisionRequest): ProjectEvent | undefined {
  switch (request.type) {
    case 'pinTo':
    case 'removeCheckout':
      return request;
    default:
      return undefined;
  }
}
