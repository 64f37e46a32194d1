/** The library is reached through `fixdata` and its single modules. */
export default {};
