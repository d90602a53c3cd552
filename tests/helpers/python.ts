import { findPython } from '../../app/python-runtime';

/** The app's interpreter. `python3` may be a version manager's script, which is slow to start. */
export const python = await findPython();
