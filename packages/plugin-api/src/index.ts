/** Types and limits shared by the engine, its clients and its hosts. */
export {}
