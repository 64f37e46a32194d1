/** The patients opened in this run of the page: state, actions, reducer and selectors. */
export * from '#reducers/patient/actions';
export * from '#reducers/patient/fragments';
export * from '#reducers/patient/holds';
export * from '#reducers/patient/listed-entries';
export * from '#reducers/patient/reducer';
export * from '#reducers/patient/selectors';
export * from '#reducers/patient/state';
export * from '#reducers/patient/workflow-actions';
