/** Everybody who is logged in writes entries. */
export default (): boolean => true;
