export type SlicedContainerErrorCode =
  | 'SLICER_CONTAINER_LIMIT'
  | 'SLICER_CONTAINER_MEMBER_INVALID'
  | 'SLICER_CONTAINER_PLATE_INVALID'
  | 'SLICER_CONTAINER_PLATE_MISSING'
  | 'SLICER_CONTAINER_INVALID'
  | 'SLICER_CONTAINER_SETTING_INVALID';

/** The message is the code: those who ask for a container tell in their own words what it means to them. */
export class SlicedContainerError extends TypeError {
  declare readonly message: SlicedContainerErrorCode;

  constructor(code: SlicedContainerErrorCode, options?: ErrorOptions) {
    super(code, options);
    this.name = 'SlicedContainerError';
  }
}
