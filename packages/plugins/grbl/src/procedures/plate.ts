/** The touch plate that comes with the router, in millimetres. */
export const PLATE_THICKNESS = 15;
